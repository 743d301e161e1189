// @vitest-environment jsdom
import { BroadcastChannel as WindowChannel } from "node:worker_threads";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { onWindowMessage, postToWindows } from "../../platform/windowChannel";
import { answerPings, findOpenPopup } from "./popupDuplicates";
import { readPopupParams } from "./popupWindow";

beforeEach(() => void vi.stubGlobal("BroadcastChannel", WindowChannel));
afterEach(() => void vi.unstubAllGlobals());

const PING = {
  ...{ type: "popup-ping", senderId: "newer", meetingId: "m1" },
  ...{ workspaceSlug: "studio", drm: "0", forensic: "0" },
};

test.each<[rule: string, state: { isLive?: boolean; isClosing?: boolean }, ping: object, outcome: string]>([
  ["stays in place of a second window", {}, {}, "stays"],
  ["makes room for one with DRM", {}, { drm: "1" }, "closes"],
  ["makes room for one of another workspace", {}, { workspaceSlug: "client" }, "closes"],
  ["stays while it is live, whatever the new one is for", { isLive: true }, { drm: "1" }, "stays"],
  ["makes room when its meeting has gone", { isClosing: true }, {}, "closes"],
])("a detached window %s", async (_rule, state, change, outcome) => {
  const { heard, end } = openWindow(state);
  // Of another meeting: it must not be answered.
  postToWindows({ ...PING, drm: "1", meetingId: "m2" });
  postToWindows({ ...PING, ...change });
  await vi.waitFor(() => expect(heard).toEqual([outcome]));
  end();
});

test("a second window also hears a first one that was too busy to answer in time", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  let asker: unknown;
  const end = onWindowMessage(({ type, senderId }: { type?: unknown; senderId?: unknown }) => {
    if (type === "popup-ping") asker = senderId;
  });
  const onLate = vi.fn();
  const isOpen = findOpenPopup(readPopupParams(new URLSearchParams("meetingId=m1")), onLate);
  vi.advanceTimersByTime(1_000);
  expect(await isOpen).toBe(false);
  await vi.waitFor(() => expect(asker).toBeDefined());
  postToWindows({ type: "popup-pong", from: "first", to: asker });
  await vi.waitFor(() => expect(onLate).toHaveBeenCalledOnce());
  end();
  vi.useRealTimers();
});

function openWindow({ isLive = false, isClosing = false }: { isLive?: boolean; isClosing?: boolean }) {
  const heard: string[] = [];
  const ends = [
    onWindowMessage(({ type }) => void (type === "popup-pong" && heard.push("stays"))),
    answerPings(readPopupParams(new URLSearchParams("meetingId=m1&workspaceSlug=studio&drm=0&forensic=0")), {
      isLive: () => isLive,
      isClosing: () => isClosing,
      close: () => void heard.push("closes"),
    }),
  ];
  return {
    heard,
    end() {
      for (const end of ends) end();
    },
  };
}
