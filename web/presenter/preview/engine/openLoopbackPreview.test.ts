import wrtc from "@roamhq/wrtc";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { DesktopApi, LocalOfferAnswer } from "../../../../src/shared/desktopApi";
import { openLoopbackPreview } from "./openLoopbackPreview";

beforeEach(() => void vi.stubGlobal("RTCPeerConnection", wrtc.RTCPeerConnection));
afterEach(() => void vi.unstubAllGlobals());

it("does not leave the engine serving a preview that was closed before the answer came", async () => {
  const answers: ((result: LocalOfferAnswer) => void)[] = [];
  const hungUp: (string | undefined)[] = [];
  const local: DesktopApi["local"] = {
    handleOffer: () => new Promise((resolve) => answers.push(resolve)),
    handleIceCandidate: async () => true,
    disconnect: async (id) => hungUp.push(id) > 0,
    onIceCandidate: () => () => {},
  };
  const failed = vi.fn();
  const close = openLoopbackPreview(local, { connectionChanged() {}, videoChanged() {}, failed });
  const answer = await vi.waitUntil(() => answers[0]);
  close();
  answer({ answerSdp: "v=0", connectionId: "late" });
  await vi.waitFor(() => expect(hungUp).toEqual(["late"]));
  expect(failed).not.toHaveBeenCalled();
});
