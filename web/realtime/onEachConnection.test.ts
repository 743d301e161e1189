// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

vi.mock("socket.io-client", () => import("./testSocket"));

/** A page of its own, as what it has missed depends on all of its connections. */
async function openPage() {
  vi.resetModules();
  const realtime = await import("./socket");
  // The same module instance as the socket's.
  const { testSocket } = (await import("socket.io-client")) as unknown as typeof import("./testSocket");
  const told: string[] = [];
  const signals: AbortSignal[] = [];
  return {
    ...realtime,
    told,
    signals,
    socket: testSocket,
    listen: () =>
      realtime.onEachConnection(({ id, missed, signal }) => {
        told.push(missed ? `${id} missed` : id);
        signals.push(signal);
      }),
  };
}
type Page = Awaited<ReturnType<typeof openPage>>;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "info").mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

const lineLost = (page: Page) => page.socket().lose();

test.each<[situation: string, interrupt: (page: Page) => void]>([
  ["a line that is lost", lineLost],
  ["a connection that the service dismisses", (page) => page.socket().lose("io server disconnect")],
  [
    "a channel that the page closes and reopens",
    (page) => {
      page.disconnectWebSocket();
      page.connectWebSocket("iris");
    },
  ],
  [
    "a change of person",
    (page) => {
      page.disconnectWebSocket();
      page.connectWebSocket("mara");
    },
  ],
  [
    "a return from the browser's cache",
    () => {
      window.dispatchEvent(new Event("pagehide"));
      window.dispatchEvent(new Event("pageshow"));
    },
  ],
])("%s is told once, as missed events", async (_situation, interrupt) => {
  const page = await openPage();
  page.listen();
  page.connectWebSocket("iris");
  page.socket().open("a");
  interrupt(page);
  expect(page.signals[0]?.aborted).toBe(true);
  page.socket().open("b");
  expect(page.told).toEqual(["a", "b missed"]);
});

test("who subscribes later has missed only what the service could not deliver since", async () => {
  const page = await openPage();
  page.connectWebSocket("iris");
  page.listen();
  vi.advanceTimersByTime(3_000);
  page.socket().open("a");
  page.listen();
  lineLost(page);
  page.listen();
  page.socket().open("b");
  expect(page.told).toEqual(["a missed", "a", "b missed", "b missed", "b missed"]);
});

test("a listener that throws, or has just ended, concerns no other", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const page = await openPage();
  page.connectWebSocket("iris");
  const ends: (() => void)[] = [];
  page.onEachConnection(() => {
    for (const end of ends) end();
    throw new Error("broken");
  });
  ends.push(page.listen());
  page.onEachConnection(({ id }) => void page.told.push(`other ${id}`));
  page.socket().open("a");
  expect(page.told).toEqual(["other a"]);
});
