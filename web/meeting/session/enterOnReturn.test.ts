// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { connectToMeeting } from "../../realtime/meetingConnection";
import { connectedMeetingId } from "../../realtime/socket";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { entryQuestionAtom } from "./enterMeeting";
import { enterOnReturn } from "./enterOnReturn";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const held: { name: string }[] = [];
vi.stubGlobal("navigator", { locks: { query: async () => ({ held }) }, userAgent: "", platform: "" });

it("doesn't show a client, after a press on Back, what was started for the next one", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  sharedStore.set(userCell, { id: "me", email: "" });
  connectToMeeting("a");
  const stop = enterOnReturn("a");
  const comeBack = async () => {
    window.dispatchEvent(new PageTransitionEvent("pagehide", { persisted: true }));
    window.dispatchEvent(new PageTransitionEvent("pageshow", { persisted: true }));
    await new Promise((resolve) => setTimeout(resolve));
    return [connectedMeetingId(), sharedStore.get(entryQuestionAtom) !== null];
  };
  expect(await comeBack()).toEqual(["a", false]);

  const seat = { roomId: "5", sources: [], connections: [], path: "/web/meeting/b" };
  sessionStorage.setItem("publisher-seat", JSON.stringify(seat));
  expect(await comeBack(), "it was started in this tab: the page is loaded anew").toEqual([undefined, false]);

  sessionStorage.clear();
  connectToMeeting("a");
  held.push({ name: "publisher-heartbeat:me:5:b:1" });
  expect(await comeBack(), "another tab presents it").toEqual([undefined, true]);
  stop();
});
