// @vitest-environment jsdom
import { BroadcastChannel as WindowChannel } from "node:worker_threads";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { postToWindows } from "../../platform/windowChannel";
import { drmActiveAtom, persistDrmChoice } from "../../policy/securityState";
import { deliver } from "../../realtime/hear";
import { sharedStore } from "../../stores/sharedStore";
import { subscribeHandoff } from "./handoff";
import { createPublishGate, type PublishGateDeps } from "./publishGate";
import { adoptPopupParams } from "./startPopup";

beforeEach(() => void vi.stubGlobal("BroadcastChannel", WindowChannel));
afterEach(() => void vi.unstubAllGlobals());

it("handles a message once that comes both ways, and none of another meeting", async () => {
  const ready = vi.fn();
  const end = subscribeHandoff("m1", { "capture-ready": ready });
  const message = { label: "Window", hasAudio: true, meetingId: "m1" };
  postToWindows({ type: "capture-ready", id: "a-1", ...message });
  await vi.waitFor(() => expect(ready).toHaveBeenCalledOnce());
  const fromService = (id: string, meetingId = "m1") =>
    deliver("screenshare-capture-ready", { ...message, id, meetingId });
  fromService("a-1");
  fromService("b-1", "m2");
  expect(ready).toHaveBeenCalledOnce();
  fromService("a-2");
  expect(ready).toHaveBeenCalledTimes(2);
  end();
});

it("hears the service where the browser refuses the site its channels", () => {
  vi.stubGlobal("BroadcastChannel", function refuse() {
    throw new DOMException("The operation is insecure.", "SecurityError");
  });
  const released = vi.fn();
  const end = subscribeHandoff("m1", { "capture-released": released });
  deliver("screenshare-capture-released", { id: "c-1", meetingId: "m1" });
  expect(released).toHaveBeenCalledOnce();
  end();
});

function openGate(changes: Partial<PublishGateDeps> = {}) {
  const publish = vi.fn(async () => {});
  const refuse = vi.fn();
  const gate = createPublishGate({ hasCapture: () => true, publish, refuse, onFailure() {}, ...changes });
  return { ...gate, publish, refuse };
}

it("publishes a capture only when its protection is known, and again after its connection was lost", () => {
  const { request, setSecurity, publish } = openGate();
  setSecurity("syncing");
  request();
  request();
  expect(publish).not.toHaveBeenCalled();
  setSecurity("synced");
  expect(publish).toHaveBeenCalledOnce();
  request();
  expect(publish).toHaveBeenCalledTimes(2);
});

it.each([
  ["the share was stopped", ({ cancel }: ReturnType<typeof openGate>) => cancel()],
  ["the presenter was told that it didn't start", () => vi.advanceTimersByTime(20_000)],
])("publishes nothing when %s before its protection was known", (_reason, end) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const gate = openGate();
  gate.setSecurity("syncing");
  gate.request();
  end(gate);
  gate.setSecurity("synced");
  expect(gate.publish).not.toHaveBeenCalled();
});

it("refuses once when the protection cannot be known", () => {
  const { request, setSecurity, publish, refuse } = openGate();
  request();
  setSecurity("failed");
  request();
  expect(publish).not.toHaveBeenCalled();
  expect(refuse).toHaveBeenCalledOnce();
});

it("keeps DRM on in a window without a workspace, and the code out of its URL", () => {
  persistDrmChoice(false);
  window.history.replaceState(null, "", "/screenshare-popup?drm=1&authcode=secret&meetingId=m1");
  expect(adoptPopupParams()).toMatchObject({ authCode: "secret", meetingId: "m1" });
  expect(sharedStore.get(drmActiveAtom)).toBe(true);
  expect(window.location.search).toBe("?drm=1&meetingId=m1");
});
