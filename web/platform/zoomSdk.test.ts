import { beforeEach, expect, test, vi } from "vitest";

const config = vi.hoisted(() => vi.fn(async () => ({})));
vi.mock("@zoom/appssdk", () => ({ default: { config, openUrl: async () => ({}) } }));
vi.mock("./platform", async (importOriginal) => {
  const original = await importOriginal<typeof import("./platform")>();
  return { ...original, detectPlatform: () => original.Platform.ZOOM };
});

beforeEach(() => {
  vi.resetModules();
  config.mockReset().mockResolvedValue({});
  vi.useFakeTimers();
  vi.stubGlobal("window", { location: { pathname: "/zoom" } });
});

const HOUR_MS = 3_600_000;

test("a configuration is renewed before it ends, for another page and for another status", async () => {
  const { initializeZoomSdk, renewZoomConfiguration } = await import("./zoomSdk");
  await Promise.all([initializeZoomSdk(), initializeZoomSdk()]);
  vi.advanceTimersByTime(HOUR_MS);
  await initializeZoomSdk();
  expect(config).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(HOUR_MS);
  await initializeZoomSdk();
  expect(config).toHaveBeenCalledTimes(2);
  await initializeZoomSdk("/zoom/waiting-room");
  expect(config).toHaveBeenCalledTimes(3);
  await renewZoomConfiguration();
  expect(config).toHaveBeenCalledTimes(4);
});

test("where a renewal fails, the former configuration goes on and is renewed later; a first failure is told", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const { initializeZoomSdk } = await import("./zoomSdk");
  let refuse = (_reason: Error) => {};
  config.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)));
  config.mockRejectedValueOnce(new Error("Offline"));
  const first = initializeZoomSdk();
  await vi.waitFor(() => expect(config).toHaveBeenCalled());
  const attempts = Promise.allSettled([first, initializeZoomSdk("/zoom/login")]);
  refuse(new Error("Offline"));
  expect((await attempts).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  await initializeZoomSdk("/zoom/login");
  await initializeZoomSdk();

  config.mockRejectedValueOnce(new Error("Offline"));
  await initializeZoomSdk("/zoom/login");
  await initializeZoomSdk("/zoom/login");
  expect(config).toHaveBeenCalledTimes(5);
  vi.advanceTimersByTime(60_000);
  await initializeZoomSdk("/zoom/login");
  expect(config).toHaveBeenCalledTimes(6);
});
