import { createElement } from "react";
import { renderToString } from "react-dom/server";
import { expect, it } from "vitest";
import { type SelectedDamFile, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { useBufferingState, useUploadOf } from "./useBufferingState";

const CHANNEL = { assetId: "mp-1", damType: "mediapackage", sourceDamType: "box" } as const;

function Row() {
  const upload = useUploadOf(sharedStore.get(selectedSourceAtom));
  return `${useBufferingState().bufferingPhase}, protected: ${upload?.useDrm}`;
}

it.each<[copy: string, file: Partial<SelectedDamFile>, item: Partial<UploadQueueItem>, row: string]>([
  ["is being replaced", {}, { status: "uploading" }, "uploading, protected: true"],
  ["was to be replaced in vain", {}, { status: "failed" }, "undefined, protected: undefined"],
  ["lies in a channel", CHANNEL, { status: "failed" }, "undefined, protected: undefined"],
])("a cloud file whose copy %s", (_, file, item, row) => {
  const damFile = { assetId: "77", name: "b.mp4", damType: "box", ...file } as const;
  sharedStore.set(selectedSourceAtom, { type: "dam", damFile });
  const preparation = { id: "77", source: "box", fileName: "b.mp4", useDrm: true, ...item };
  sharedStore.set(uploadQueueAtom, [preparation as UploadQueueItem]);
  expect(renderToString(createElement(Row))).toBe(row);
});
