// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from "vitest";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { userCell } from "../../stores/identityState";
import { activeRoomIdAtom, meetingRoleAtom, stageRoomAtom } from "../../stores/meetingRoomState";
import { isFileOnAirAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { openStreamsConnection } from "./streamsConnection";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

test.each([5, 11])("what a new node lists only after %i seconds is soon on the stage", async (seconds) => {
  vi.useFakeTimers();
  vi.spyOn(console, "info").mockReturnValue();
  const { close } = openStreamsConnection();
  onTestFinished(() => {
    close();
    vi.useRealTimers();
  });
  connectWebSocket("iris");
  const ann = { roomId: "1", userId: "ann", userName: "Ann", streamType: "webrtc", servers: [] };
  let streams = [ann];
  testSocket().on("request-streams-sync", () => testSocket().emit("streams-sync", { type: "full", streams }));
  const active = () => sharedStore.get(activeRoomIdAtom);
  testSocket().open("a");
  await vi.advanceTimersByTimeAsync(20_000);
  expect(active()).toBe("1");
  streams = [];
  testSocket().open("b");
  await vi.advanceTimersByTimeAsync(seconds * 1_000);
  expect(active()).toBeNull();
  streams = [ann];
  await vi.advanceTimersByTimeAsync(2_000);
  expect(active()).toBe("1");
});

test("a film that follows a live presentation in its room waits for its own response", async () => {
  const connection = openStreamsConnection();
  onTestFinished(connection.close);
  connectWebSocket("iris");
  testSocket().open("a");
  const live = { roomId: "1", userId: "ann", userName: "Ann", streamType: "webrtc" };
  const film = { ...live, streamType: "dam" };
  const watch = () => connection.watchStream("1").then(({ streamType }) => streamType);
  testSocket().emit("streams-sync", { type: "full", streams: [live] });
  await vi.waitFor(() => expect(sharedStore.get(activeRoomIdAtom)).toBe("1"));
  const first = watch();
  testSocket().emit("stream-ready", { ...live, server: { wsUrl: "ws://gateway" } });
  expect([await first, await watch()]).toEqual(["webrtc", "webrtc"]);

  testSocket().emit("stream-started", film);
  const next = watch();
  testSocket().emit("stream-ready", film);
  expect(await next).toBe("dam");
});

test("nobody waits for a response that was lost with its connection", async () => {
  const connection = openStreamsConnection();
  onTestFinished(connection.close);
  connectWebSocket("iris");
  testSocket().open("a");
  testSocket().emit("streams-sync", { type: "full", streams: [] });
  await vi.waitFor(() => expect(sharedStore.get(stageRoomAtom).isCurrent).toBe(true));
  const onRejected = vi.fn();
  connection.watchStream("1").catch(onRejected);
  testSocket().lose();
  await vi.waitFor(() => expect(onRejected).toHaveBeenCalled());
});

test("the participant's film on air is the latest one, also when its change was missed", async () => {
  sharedStore.set(userCell, { id: "iris", email: "" });
  sharedStore.set(meetingRoleAtom, "admin");
  const connection = openStreamsConnection();
  onTestFinished(() => {
    connection.close();
    sharedStore.set(userCell, null);
  });
  connectWebSocket("iris");
  testSocket().open("a");
  const onAir = () => ["SH010", "SH020", "SH030"].filter(sharedStore.get(isFileOnAirAtom));
  const film = (assetId: string) => ({ assetId, damType: "local" });
  const list = (assetId: string) => {
    // The desktop app's films are not joined by a meeting's page.
    const entry = { roomId: "1", userId: "iris", userName: "Iris", streamType: "dam", sourceApp: "desktop" };
    testSocket().emit("streams-sync", { type: "full", streams: [{ ...entry, damMetadata: film(assetId) }] });
  };
  list("SH010");
  await vi.waitFor(() => expect(onAir()).toEqual(["SH010"]));
  testSocket().emit("dam-source-changed", { roomId: "1", damStats: film("SH020") });
  expect(onAir()).toEqual(["SH020"]);
  list("SH030");
  await vi.waitFor(() => expect(onAir()).toEqual(["SH030"]));
});
