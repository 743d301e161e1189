// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

type Access = Partial<MediaKeySystemAccess>;

const refuse = (name: string, message = "") => Promise.reject(Object.assign(new Error(message), { name }));
const sessionThat = (generateRequest: () => Promise<void>): Access => ({
  createMediaKeys: async () =>
    ({ createSession: () => ({ generateRequest, close: async () => {} }) }) as unknown as MediaKeys,
});

/** A browser that grants the key systems named, in a page that has asked for nothing yet. */
async function openBrowser(granted: Record<string, Access>, userAgent = "Windows NT 10.0") {
  vi.resetModules();
  vi.stubGlobal("navigator", {
    userAgent,
    requestMediaKeySystemAccess: (keySystem: string) =>
      granted[keySystem] ? Promise.resolve(granted[keySystem]) : refuse("NotSupportedError"),
  });
  return import("./hardwareDrm");
}

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const PLAYREADY = "com.microsoft.playready.hardware";
const noSession = () => refuse("NotSupportedError", "Failed to create MF PR CdmSession (1)");

test.each<[string, Record<string, Access>, string | undefined]>([
  ["PlayReady with a working session", { [PLAYREADY]: sessionThat(async () => {}) }, "playready"],
  ["PlayReady that only claims to work", { [PLAYREADY]: sessionThat(noSession) }, undefined],
  ["Widevine in hardware", { "com.widevine.alpha": {} }, "widevine"],
  ["nothing", {}, undefined],
])("with %s, the key system is %s", async (_name, granted, keySystem) => {
  const drm = await openBrowser(granted);
  expect(await drm.detectHardwareDrm()).toBe(keySystem !== undefined);
  expect(drm.detectedHardwareKeySystem()).toBe(keySystem);
});

test("calls a device unable only after a second failure, if the first may be temporary", async () => {
  const access = { createMediaKeys: () => refuse("InvalidStateError") } as Access;
  const granted = { [PLAYREADY]: access };
  const drm = await openBrowser(granted);
  const detected = drm.detectHardwareDrm();
  await vi.advanceTimersByTimeAsync(2999);
  expect(drm.isHardwareDrmSupported()).toBe(false);
  granted[PLAYREADY] = sessionThat(async () => {});
  await vi.advanceTimersByTimeAsync(1);
  expect(await detected).toBe(true);
  expect(drm.isHardwareDrmSupported()).toBe(true);
});
