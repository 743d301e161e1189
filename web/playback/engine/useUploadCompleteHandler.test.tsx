// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { announceUploadComplete } from "../../stores/uploadComplete";
import { DAMClient, type DAMStreamData } from "../sync/damClient";
import { useUploadCompleteHandler } from "./useUploadCompleteHandler";

function Probe({ client }: { client: DAMClient }) {
  useUploadCompleteHandler(client);
  return null;
}

test.each<[string, DAMStreamData, boolean]>([
  ["completes the film on the stage", { assetId: "clip.mp4" }, true],
  ["leaves another film as it is", { assetId: "other.mp4" }, false],
  ["leaves an encrypted copy as it is", { assetId: "clip.mp4", drmConfig: { hardwareDrm: false } }, false],
])("a finished upload %s", (_name, data, isComplete) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const client = new DAMClient({ roomId: "7", ...data });
  const root = createRoot(document.createElement("div"));
  onTestFinished(() => act(() => root.unmount()));
  act(() => root.render(<Probe client={client} />));
  announceUploadComplete("clip");
  expect(client.isVODMode).toBe(isComplete);
});
