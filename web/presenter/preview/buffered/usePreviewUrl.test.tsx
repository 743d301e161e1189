// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { DamType, PlaybackMode } from "../../../stores/vocabulary";
import { type PreviewStream, usePreviewUrl } from "./usePreviewUrl";

let comeBack = () => {};
vi.mock("../../../realtime/socket", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  onMissedEvents(catchUp: () => void) {
    comeBack = catchUp;
    return () => {};
  },
}));

let stream: PreviewStream | null | undefined;
function Preview() {
  stream = usePreviewUrl({
    assetId: "a",
    damType: DamType.LOCAL,
    createdAt: undefined,
    isFreshUpload: false,
  });
  return null;
}

it("has its preview once the service is back", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(console, "error").mockReturnValue();
  const served = { url: "/a.mp4", mode: PlaybackMode.DIRECT, cookieExpiresAt: null, resourcePath: null };
  vi.spyOn(damApi, "getPreviewUrl").mockRejectedValueOnce(new Error("away")).mockResolvedValue(served);
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Preview />));
  expect(stream).toBeNull();
  await act(async () => comeBack());
  expect(stream).toMatchObject({ url: "/a.mp4" });
  act(() => root.unmount());
});
