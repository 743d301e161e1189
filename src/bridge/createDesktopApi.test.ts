import { runInThisContext } from "node:vm";
import { afterEach, expect, test } from "vitest";
import { bridgeEvents, LISTENABLE_CHANNELS } from "../shared/bridgeRoutes";
import type { DesktopApi } from "../shared/desktopApi";
import { createDesktopApi, publishDesktopApi } from "./createDesktopApi";

type Listener = (...values: unknown[]) => void;
const listeners = new Map<string, Listener[]>();
let used: string[] = [];

/** Hands over a new object for the same function each time, as a page in a world of its own does. */
function listen(route: string, listener: Listener): () => void {
  used.push(route);
  const proxy: Listener = (...values) => listener(...values);
  listeners.set(route, [...(listeners.get(route) ?? []), proxy]);
  return () =>
    listeners.set(
      route,
      (listeners.get(route) ?? []).filter((known) => known !== proxy),
    );
}
const emit = (route: string, ...values: unknown[]): void => {
  for (const listener of listeners.get(route) ?? []) listener(...values);
};

function publish(): DesktopApi {
  const members = createDesktopApi({
    invoke: async (route) => void used.push(route),
    send: (route) => void used.push(route),
    listen,
    getPathForFile: () => "/film.mov",
    appVersion: "4.0.4",
  });
  // As its text only, like on its way to the page's world: it must need nothing from outside.
  const publishInPage: typeof publishDesktopApi = runInThisContext(`(${publishDesktopApi})`);
  publishInPage(members, LISTENABLE_CHANNELS, listen);
  return (globalThis as unknown as { desktopAPI: DesktopApi }).desktopAPI;
}
afterEach(() => {
  listeners.clear();
  used = [];
});

const api = publish();

test("every call has a route of its own, and every event a subscription", () => {
  const callAll = (group: object): void => {
    for (const member of Object.values(group)) {
      if (typeof member === "function") member(() => {});
      else if (typeof member === "object" && member) callAll(member);
    }
  };
  callAll(api);
  const events = Object.values<string>(bridgeEvents);
  const onlyThroughOn: string[] = [
    bridgeEvents.closingNotice,
    bridgeEvents.publishTelemetry,
    bridgeEvents.displayMediaPickRequest,
  ];
  expect(events.filter((route) => !used.includes(route))).toEqual(onlyThroughOn);
  expect(used).toEqual([...new Set(used)]);
});

test("a listener can be removed by the same function", () => {
  const heard: unknown[][] = [];
  const listener = (...values: unknown[]): void => void heard.push(values);
  api.on("display-media-pick-request", listener);
  api.removeListener("display-media-pick-request", () => {});
  emit("display-media-pick-request", 7, "linux");
  api.removeListener("display-media-pick-request", listener);
  emit("display-media-pick-request", 8, "linux");
  expect(heard).toEqual([[null, 7, "linux"]]);
});

test("other events are closed to subscription by name", () => {
  api.on("blocked-processes" as never, () => {});
  expect(listeners.size).toBe(0);
});
