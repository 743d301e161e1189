import {
  endLivePublish,
  refusePendingPublish,
  setPendingPublishRecord,
  startLivePublish,
  takeLivePublish,
} from "../../analytics/livePublishes";
import { mixpanelService } from "../../analytics/service";
import { delay } from "../../lib/delay";
import { streamNameFromFile } from "../../lib/fileNames";
import type { PlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import { activeDamAssetIdAtom, heldRoomAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { type SelectedDamFile, type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore } from "../../stores/sharedStore";
import { damPublishRecord } from "../../streaming/pipelines/bufferedPipeline";
import { meetingWithRolesAtom } from "../../streaming/store/streamingState";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { toast } from "../../ui/toast";

/** A switch that the service is slow with may still take effect after its reply has timed out. */
const SWITCH_RECHECK_DELAY_MS = 30_000;
const SWITCH_ENDED_PUBLISH_KINDS = ["dam", "webrtc", "miris"] as const;

export type BufferedSelection = SelectedSource & { damFile: SelectedDamFile };

type Channel = Pick<PlaybackRecordChannel, "control" | "sync">;

interface Bookkeeping {
  /** Switches that were sent and are not answered yet. */
  inFlight: number;
  applied: Applied;
}

/** What the room is known to show: the state to roll back to. */
interface Applied {
  source: SelectedSource | null;
  /** The selection may lack it, or name another one. */
  shown?: SelectedSource;
}

const switchBookkeeping = new WeakMap<Channel, Map<string, Bookkeeping>>();

function bookkeepingOf(channel: Channel, roomId: string): Bookkeeping {
  const rooms = switchBookkeeping.get(channel) ?? new Map<string, Bookkeeping>();
  const entry = rooms.get(roomId) ?? { inFlight: 0, applied: { source: null } };
  switchBookkeeping.set(channel, rooms.set(roomId, entry));
  return entry;
}

/** The last switch, while its outcome is open: until then its room may still show the former file. */
export const openSwitchAtom = atom<{ roomId: string } | null>(null);

/**
 * Moves a live room to another buffered file. The page shows the new file at once, and goes back when the
 * service does not confirm. `currentChannel` differs from `channel` once the socket has been replaced.
 */
export async function switchLiveSource(...request: Parameters<typeof requestSwitch>): Promise<void> {
  const [, roomId] = request;
  const own = { roomId };
  sharedStore.set(openSwitchAtom, own);
  await requestSwitch(...request).finally(() =>
    sharedStore.set(openSwitchAtom, (open) => (open === own ? null : open)),
  );
}

async function requestSwitch(
  channel: Channel,
  roomId: string,
  source: BufferedSelection,
  currentChannel: () => Channel | null,
): Promise<void> {
  const { assetId, damType } = source.damFile;
  const target = { source, shown: source };
  const book = bookkeepingOf(channel, roomId);
  if (book.inFlight === 0) book.applied = readShown();
  book.inFlight += 1;
  const answer = channel.control(roomId, { action: "switch", assetId, damType });
  show(target, book.applied.shown);
  renewPublishRecord(source.damFile, roomId);

  const { ack, superseded } = await answer;
  book.inFlight -= 1;
  if (superseded) return;
  const isConfirmed = ack ? ack.ok : await verify(currentChannel, roomId, assetId);
  if (isConfirmed) book.applied = target;
  if (book.inFlight === 0) settle(roomId);
  // Of several switches the last one decides.
  if (isConfirmed !== false || book.inFlight > 0) return;

  const isStillWanted =
    sharedStore.get(publisherRoomIdAtom) === roomId && sharedStore.get(activeDamAssetIdAtom) === assetId;
  if (isStillWanted) show(book.applied);
  // The service explains these itself, with "playback-error".
  if (ack?.reason === "refused" || ack?.reason === "forbidden" || ack?.code === "switch_failed") return;
  // The presenter has moved on, or stopped, while the answer was awaited.
  if (!ack && !isStillWanted) return;
  const reason = ack ? (ack.reason ?? "unknown") : "no answer";
  console.warn(`[useDAMFileSelection] switch rejected: ${reason}`);
  refusePendingPublish({ error: reason, roomId, assetId });
  toast.error("Failed to switch source", { group: "source-switch-failed" });
}

function readShown(): Applied {
  return { source: sharedStore.get(selectedSourceAtom), shown: sharedStore.get(heldRoomAtom)?.source };
}

/** Only one of the two files is on air from now on. */
function settle(roomId: string): void {
  sharedStore.set(heldRoomAtom, (held) =>
    held?.roomId === roomId && held.former ? { ...held, former: undefined } : held,
  );
}

/** Also stores the file, so that a reload resumes the one that the room shows. */
function show({ source, shown }: Applied, former?: SelectedSource): void {
  streamingStoreActions.setSelectedSource(source);
  streamingStoreActions.setPresentedSource(shown, former);
}

/** Whether the room shows the asset, by its record; null when there is none, or no answer during an outage. */
async function verify(
  channel: () => Channel | null,
  roomId: string,
  assetId: string,
): Promise<boolean | null> {
  const shows = async () => {
    const record = (await channel()?.sync(roomId))?.record;
    return record ? streamNameFromFile(record.assetId) === streamNameFromFile(assetId) : null;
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
    mixpanelService.setMeetingIdFromSeat(sharedStore.get(meetingWithRolesAtom));
    break;
  }
  const record = damPublishRecord(file, roomId);
  startLivePublish("dam", record);
  setPendingPublishRecord(record, previous);
}
