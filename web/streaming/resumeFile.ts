import { damPublishAnalyticsPropsWithCache } from "../analytics/damPublishProps";
import { isDrmAssetRecord } from "../analytics/drmAssets";
import { type LivePublish, resumeLivePublish } from "../analytics/mediaAnalytics";
import { drmActiveAtom } from "../policy/securityState";
import { SourceAnnotationsEvent } from "../realtime/events/annotations";
import { getSocket } from "../realtime/socket";
import { publisherRoomIdAtom } from "../stores/activityState";
import type { SelectedDamFile } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { ownSeat } from "./seat/ownSeat";
import { resumeWatermark } from "./setWatermark";
import { resumeSource } from "./sources";
import { isChoiceDueAtom } from "./store/streamingState";

/** The analytics record of presenting a buffered file. */
export function damPublishRecord(file: SelectedDamFile, roomId: string): LivePublish {
  const drm = isDrmAssetRecord({ ...file, drmOn: sharedStore.get(drmActiveAtom) });
  return damPublishAnalyticsPropsWithCache({ ...file, roomId, drm });
}

for (const changing of [isChoiceDueAtom, publisherRoomIdAtom])
  sharedStore.sub(changing, () => ownSeat.note({ isChoiceDue: sharedStore.get(isChoiceDueAtom) }));

/** After a reload viewers still see the file. */
export function resumeFile(roomId: string, damFile: SelectedDamFile): void {
  const isChoiceDue = ownSeat.record()?.isChoiceDue === true;
  resumeSource(roomId, { type: "dam", damFile });
  if (isChoiceDue) sharedStore.set(isChoiceDueAtom, true);
  resumeWatermark();
  // The page before may have shared comments. The switch is off again, and the next film can be for a client.
  getSocket()?.emit(SourceAnnotationsEvent.CLEAR, { roomId });
  resumeLivePublish("dam", damPublishRecord(damFile, roomId));
}
