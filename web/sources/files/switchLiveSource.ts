import {
  endLivePublish,
  refusePendingPublish,
  setPendingPublishRecord,
  startLivePublish,
  takeLivePublish,
} from "../../analytics/mediaAnalytics";
import { mixpanelService } from "../../analytics/service";
import { delay } from "../../lib/delay";
import { isSameStorageKey } from "../../lib/fileNames";
import type { PlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import { keepsLoop } from "../../playback/sync/shortFilm";
import type { SelectedDamFile, SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { damPublishRecord } from "../../streaming/resumeFile";
import { switchInRoom } from "../../streaming/sources";
import { openMeetingsAtom } from "../../streaming/store/openMeetings";
import { toast } from "../../ui/toast";

/** A switch that the service is slow with may still take effect after its reply has timed out. */
const SWITCH_RECHECK_DELAY_MS = 30_000;
const SWITCH_ENDED_PUBLISH_KINDS = ["dam", "webrtc", "miris"] as const;

export type BufferedSelection = SelectedSource & { damFile: SelectedDamFile };

type Channel = Pick<PlaybackRecordChannel, "control" | "get" | "sync">;

export const showSwitchFailed = (nextStep = "Please try again.") =>
  toast.error("Failed to switch source", nextStep, { group: "source-switch-failed" });

/**
 * Moves a live room to another buffered file. The page shows the new file at once, and goes back when the service does
 * not confirm.
 */
export async function switchLiveSource(
  channel: Channel,
  roomId: string,
  source: BufferedSelection,
): Promise<void> {
  const { assetId, damType, metadataDuration } = source.damFile;
  const staysLooping = channel.get(roomId)?.loop && keepsLoop(metadataDuration);
  const answer = channel.control(roomId, { action: "switch", assetId, damType });
  const change = switchInRoom(source);
  try {
    renewPublishRecord(source.damFile, roomId);
  } catch (error) {
    // The switch is on its way, and mustn't be reported as failed.
    console.warn("[useDAMFileSelection] The publish record was not renewed:", error);
  }

  const { ack, superseded } = await answer;
  if (superseded) return;
  const isConfirmed = ack ? ack.ok : await verify(channel, roomId, assetId);
  if (isConfirmed !== false) {
    // The service begins each file without it. A Play that was pressed meanwhile is carried over as well.
    if (staysLooping && ack?.ok)
      void channel.control(roomId, { action: "loop", loop: true }, { carried: true });
    return change.confirm();
  }

  if (!change.refuse()) return;
  // The service explains these itself, with "playback-error".
  if (ack?.reason === "refused" || ack?.reason === "forbidden" || ack?.code === "switch_failed") return;
  const reason = ack ? (ack.reason ?? "unknown") : "no answer";
  console.warn(`[useDAMFileSelection] switch rejected: ${reason}`);
  refusePendingPublish({ error: reason, roomId, assetId });
  showSwitchFailed("Viewers still see the former one. Please try again.");
}

/** Whether the room shows the asset, by its record; null when there is none, or no answer during an outage. */
async function verify(channel: Channel, roomId: string, assetId: string): Promise<boolean | null> {
  const shows = async () => {
    const record = (await channel.sync(roomId))?.record;
    return record ? isSameStorageKey(record.assetId, assetId) : null;
  };
  return (await shows()) || delay(SWITCH_RECHECK_DELAY_MS).then(shows);
}

function renewPublishRecord(file: SelectedDamFile, roomId: string): void {
  let previous: Parameters<typeof setPendingPublishRecord>[1];
  for (const kind of SWITCH_ENDED_PUBLISH_KINDS) {
    const record = takeLivePublish(kind, roomId);
    if (!record) continue;
    previous = { kind, record };
    endLivePublish(record, { endReason: "switch", keepSeatMeeting: true });
    mixpanelService.setMeetingIdFromSeat(
      sharedStore.get(openMeetingsAtom).map(({ id }) => ({ meetingId: id })),
    );
    break;
  }
  const record = damPublishRecord(file, roomId);
  startLivePublish("dam", record);
  setPendingPublishRecord(record, previous);
}
