// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { userCell } from "../../stores/identityState";
import { isFileOnAirAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { useSocketEvents } from "./useSocketEvents";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

function Console() {
  useSocketEvents();
  return null;
}

it("knows which film is on air after another page of the presenter has gone on to the next", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(userCell, { id: "me", email: "" });
  connectWebSocket("me");
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Console />));
  await act(async () => testSocket().open("c1"));
  const onAir = () => ["SH010", "SH020"].filter(sharedStore.get(isFileOnAirAtom));
  const film = (assetId: string) => ({ assetId, damType: "local" });
  const entry = { roomId: "1", userId: "me", streamType: "dam", damMetadata: film("SH010") };
  testSocket().emit("stream-started", entry);
  expect(onAir()).toEqual(["SH010"]);
  testSocket().emit("dam-source-changed", { roomId: "2", damStats: film("SH020") });
  expect(onAir(), "somebody else's room").toEqual(["SH010"]);
  testSocket().emit("dam-source-changed", { roomId: "1", damStats: film("SH020") });
  expect(onAir()).toEqual(["SH020"]);
  await act(async () => root.unmount());
});
