// @vitest-environment jsdom
import { expect, it } from "vitest";
import type { ReadyItem } from "../rows/readyItem";
import { mergeReadyItems, type ReadyContext } from "./mergeReadyItems";

const row = (id: string, source: ReadyItem["source"], facts: Partial<ReadyItem> = {}): ReadyItem => ({
  ...{ id, name: id, source, status: "ready", selectable: true },
  ...facts,
});
const ROWS = [
  row("upload", "local", { addedAt: 1, drmProtected: false }),
  row("upload", "local", { addedAt: 9 }),
  row("channel", "mediapackage"),
  row("cloud", "box", { addedAt: 3 }),
  row("browser", "webrtc", { addedAt: 2 }),
];
const IDLE: ReadyContext = {
  ...{ isDrmOn: false, isDrmEnforced: false, isForensicOn: false, bufferMode: "s3" },
  ...{ presentedAssetIds: [], presentingId: null, isPresentedWithDrm: false, selected: null },
};
const CHANNELS = { bufferMode: "mediapackage", isDrmOn: true } as const;

it.each<[rule: string, context: Partial<ReadyContext>, ready: string[], nowPlaying?: string]>([
  ["newest first, and each id once", {}, ["cloud", "browser", "upload"]],
  [
    "the presented file stands apart, also when it is named with its folder",
    { presentedAssetIds: [null, "northlight/upload.mp4"] },
    ["cloud", "browser"],
    "upload",
  ],
  ["a presented browser file stands apart", { presentingId: "browser" }, ["cloud", "upload"], "browser"],
  ["the forensic watermark leaves real-time files", { isForensicOn: true }, ["browser"]],
  ["DRM disables what cannot carry it", { isDrmOn: true }, ["cloud", "(browser)", "(upload)"]],
  ["DRM disables a channel without it", CHANNELS, ["cloud", "(channel)"]],
  [
    "a channel without enforced DRM can still be removed",
    { ...CHANNELS, isDrmEnforced: true },
    ["cloud", "(channel)"],
  ],
  [
    "a presented file that no list has yet gets a row",
    {
      presentedAssetIds: ["x"],
      selected: { type: "dam", damFile: { assetId: "x", name: "", damType: "local" } },
    },
    ["cloud", "browser", "upload"],
    "Video file",
  ],
])("%s", (_rule, context, ready, nowPlaying) => {
  const merged = mergeReadyItems(ROWS, { ...IDLE, ...context });
  expect(merged.ready.map(({ id, selectable }) => (selectable ? id : `(${id})`))).toEqual(ready);
  expect(merged.nowPlaying?.name).toBe(nowPlaying);
});

it.each([false, true])("calls the presented file protected only if it is: %s", (isPresentedWithDrm) => {
  const context = { ...IDLE, presentedAssetIds: ["cloud"], isPresentedWithDrm, isDrmOn: !isPresentedWithDrm };
  expect(mergeReadyItems(ROWS, context).nowPlaying?.isDrm).toBe(isPresentedWithDrm);
});
