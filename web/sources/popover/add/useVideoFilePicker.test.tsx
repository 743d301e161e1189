// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import {
  areBufferModesKnownAtom,
  bufferEntitlementsAtom,
  fileBufferModeOverrideAtom,
} from "../../../policy/bufferState";
import { applyFeatureDefaults } from "../../../policy/securityState";
import { browserFileList, localFileListAtom } from "../../../stores/browserFileList";
import { sharedStore } from "../../../stores/sharedStore";
import { uploadQueueAtom } from "../../../stores/uploadQueueState";
import { useVideoFilePicker } from "./useVideoFilePicker";

vi.mock("../../../media/thumbnails/poster", () => ({ extractPoster: async () => undefined }));

let pick = async () => {};
function Page() {
  pick = useVideoFilePicker();
  return null;
}

it.each([
  ["plays", undefined, { played: 1, uploaded: 0 }],
  ["uploads", "software", { played: 0, uploaded: 1 }],
] as const)(
  "%s a film that is added beside a live picture (DRM: %s)",
  async (_what, drmDefault, expected) => {
    vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
    vi.spyOn(damApi, "checkFileExists").mockReturnValue(new Promise(() => {}));
    vi.spyOn(HTMLInputElement.prototype, "click").mockImplementation(function (this: HTMLInputElement) {
      Object.defineProperty(this, "files", { value: [new File(["x"], "next.mov")] });
      this.dispatchEvent(new Event("change"));
    });
    sharedStore.set(areBufferModesKnownAtom, true);
    sharedStore.set(bufferEntitlementsAtom, { s3Dam: true, mediaPackage: true });
    sharedStore.set(fileBufferModeOverrideAtom, "manual");
    sharedStore.set(uploadQueueAtom, []);
    browserFileList.clear();
    applyFeatureDefaults({ drmDefault });
    const root = createRoot(document.createElement("div"));
    act(() => root.render(<Page />));
    await act(() => pick());
    const { files } = sharedStore.get(localFileListAtom);
    expect({ played: files.length, uploaded: sharedStore.get(uploadQueueAtom).length }).toEqual(expected);
    act(() => root.unmount());
  },
);
