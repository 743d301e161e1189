// @vitest-environment jsdom
import type { KeySystems } from "hls.js";
import { afterEach, expect, test, vi } from "vitest";
import { clearMediaKeys, keySystemConfig } from "./keySystemConfig";

const server = { licenseUrl: "https://license.example" };

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test.each<[rule: string, keySystem: string, hardwareDrm: boolean, refusal: string, asked: string[]]>([
  [
    "Widevine falls back to software",
    "com.widevine.alpha",
    false,
    "NotSupportedError",
    ["alpha HW_SECURE_DECODE", "alpha "],
  ],
  [
    "Widevine doesn't fall back when hardware is required",
    "com.widevine.alpha",
    true,
    "NotSupportedError",
    ["alpha HW_SECURE_DECODE"],
  ],
  [
    "Widevine doesn't fall back after another refusal",
    "com.widevine.alpha",
    false,
    "SecurityError",
    ["alpha HW_SECURE_DECODE"],
  ],
  [
    "PlayReady is asked strongest first",
    "com.microsoft.playready",
    false,
    "NotSupportedError",
    ["hardware ", "recommendation 3000", "playready "],
  ],
])("%s", async (_rule, keySystem, hardwareDrm, refusal, expected) => {
  const asked: string[] = [];
  vi.stubGlobal("navigator", {
    async requestMediaKeySystemAccess(name: string, [configuration]: MediaKeySystemConfiguration[]) {
      asked.push(`${name.split(".").at(-1)} ${configuration?.videoCapabilities?.[0]?.robustness}`);
      throw new DOMException("", refusal);
    },
  });
  const { requestMediaKeySystemAccessFunc: request } = keySystemConfig(
    { widevine: server, playready: server, hardwareDrm },
    {},
  );
  const access = request?.(keySystem as KeySystems, [
    { videoCapabilities: [{ contentType: "video/mp4", robustness: "" }] },
  ]);
  await expect(access).rejects.toMatchObject({ name: refusal });
  expect(asked).toEqual(expected);
});

test("media keys that are still in use are cleared at a second try", async () => {
  vi.useFakeTimers();
  const setMediaKeys = vi.fn().mockRejectedValueOnce(new Error("in use"));
  const cleared = clearMediaKeys({ setMediaKeys } as unknown as HTMLMediaElement);
  await vi.advanceTimersByTimeAsync(999);
  expect(setMediaKeys).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1);
  await cleared;
  expect(setMediaKeys).toHaveBeenCalledTimes(2);
});
