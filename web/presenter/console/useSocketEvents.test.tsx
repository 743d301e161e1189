// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { heldRoomAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { isFileOnAirAtom } from "../../stores/presentation";
import { NEW_NODE_MS, NOTICE_LAG_MS } from "../../stores/serviceDelays";
import { sharedStore } from "../../stores/sharedStore";
import { useSocketEvents } from "./useSocketEvents";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

function Console() {
  useSocketEvents();
  return null;
}

async function openConsole(connectionId: string): Promise<void> {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  sharedStore.set(userCell, { id: "me", email: "" });
  connectWebSocket("me");
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Console />));
  await act(async () => testSocket().open(connectionId));
  onTestFinished(async () => {
    await act(async () => root.unmount());
    vi.useRealTimers();
  });
}

it("knows which film is on air after another page of the presenter has gone on to the next", async () => {
  await openConsole("c1");
  const onAir = () => ["SH010", "SH020"].filter(sharedStore.get(isFileOnAirAtom));
  const film = (assetId: string) => ({ assetId, damType: "local" });
  const entry = { roomId: "1", userId: "me", streamType: "dam", damMetadata: film("SH010") };
  testSocket().emit("stream-started", entry);
  expect(onAir()).toEqual(["SH010"]);
  testSocket().emit("dam-source-changed", { roomId: "2", damStats: film("SH020") });
  expect(onAir(), "somebody else's room").toEqual(["SH010"]);
  testSocket().emit("dam-source-changed", { roomId: "1", damStats: film("SH020") });
  expect(onAir()).toEqual(["SH020"]);
});

it("takes no list that is older than the end of a presentation for a new one, and asks for another", async () => {
  await openConsole("c2");
  const entry = { roomId: "3", userId: "me", streamType: "webrtc", drmEnabled: true };
  const list = { type: "full", streams: [entry] };
  testSocket().emit("stream-started", entry);
  await vi.advanceTimersByTimeAsync(60_000);
  testSocket().emit("stream-stopped", { roomId: "3" });
  testSocket().emit("streams-sync", list);
  expect(sharedStore.get(ownPresentationAtom)).toBeNull();
  const askForList = vi.fn();
  testSocket().on("request-streams-sync", askForList);
  await vi.advanceTimersByTimeAsync(NOTICE_LAG_MS);
  expect(askForList).toHaveBeenCalledOnce();
  testSocket().emit("streams-sync", list);
  expect(sharedStore.get(ownPresentationAtom)).toMatchObject({ roomId: "3", isDrm: true });
});

it("asks for another list of a node that may have just started, and of a start that was told after an end", async () => {
  await openConsole("c3");
  const entry = { roomId: "4", userId: "me", streamType: "webrtc", drmEnabled: true };
  let onAir = [entry];
  testSocket().on("request-streams-sync", () =>
    testSocket().emit("streams-sync", { type: "full", streams: onAir }),
  );
  testSocket().emit("streams-sync", { type: "full", streams: [] });
  await vi.advanceTimersByTimeAsync(NEW_NODE_MS);
  expect(sharedStore.get(ownPresentationAtom)).toMatchObject({ roomId: "4", isDrm: true });
  onAir = [];
  testSocket().emit("stream-stopped", { roomId: "5" });
  testSocket().emit("stream-started", { ...entry, roomId: "5" });
  await vi.advanceTimersByTimeAsync(NOTICE_LAG_MS);
  expect(sharedStore.get(ownPresentationAtom)).toBeNull();
});

it("takes what has just ended here for no presentation of another page, whatever late news says", async () => {
  await openConsole("c4");
  const entry = { roomId: "6", userId: "me", streamType: "dam", drmEnabled: true, sourceApp: "desktop" };
  sharedStore.set(heldRoomAtom, { roomId: "6", pipeline: "buffered" });
  testSocket().emit("stream-started", entry);
  await vi.advanceTimersByTimeAsync(1_000);
  sharedStore.set(heldRoomAtom, null);
  testSocket().emit("stream-stopped", { roomId: "6" });
  testSocket().emit("streams-sync", { type: "full", streams: [entry] });
  expect(sharedStore.get(ownPresentationAtom), "an outdated list").toBeNull();
  testSocket().emit("stream-started", entry);
  expect(sharedStore.get(ownPresentationAtom), "its start, told twice").toBeNull();
  testSocket().emit("stream-started", { ...entry, sourceApp: "web" });
  expect(sharedStore.get(ownPresentationAtom), "a phone's start").toMatchObject({ isDrm: true });
});
