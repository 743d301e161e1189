import { damPublishAnalyticsPropsWithCache } from "../analytics/damPublishProps";
import { isDrmAssetRecord } from "../analytics/drmAssets";
import { type LivePublish, resumeLivePublish } from "../analytics/livePublishes";
import { drmActiveAtom } from "../policy/securityState";
import type { SelectedDamFile } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { resumeWatermark } from "./setWatermark";
import { resumeSource } from "./sources";

/** The analytics record of presenting a buffered file. */
export function damPublishRecord(file: SelectedDamFile, roomId: string): LivePublish {
  const drm = isDrmAssetRecord({ ...file, drmOn: sharedStore.get(drmActiveAtom) });
  return damPublishAnalyticsPropsWithCache({ ...file, roomId, drm });
}

/** After a reload viewers still see the file. */
export function resumeFile(roomId: string, damFile: SelectedDamFile): void {
  resumeSource(roomId, { type: "dam", damFile });
  resumeWatermark();
  resumeLivePublish("dam", damPublishRecord(damFile, roomId));
}
