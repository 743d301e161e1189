// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { userCell } from "../../stores/identityState";
import { meetingPermissionsAtom, NO_MEETING_PERMISSIONS } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { participantsStore } from "../participants/participantsState";
import { EmptyView } from "./EmptyView";

const connection = vi.hoisted(() => ({ isConnected: true }));
vi.mock("../../realtime/socket", () => ({ useWebSocket: () => connection }));

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("doesn't wait for a presentation that it couldn't hear of", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  const host = document.createElement("div");
  const root = createRoot(host);
  const showAfter = async (isConnected: boolean, delayMs: number) => {
    connection.isConnected = isConnected;
    act(() => root.render(<EmptyView />));
    await act(() => vi.advanceTimersByTimeAsync(delayMs));
    return host.querySelector("h1")?.textContent;
  };
  expect(await showAfter(false, 1_000)).toBe("No active presentations");
  expect(await showAfter(false, 5_000)).toBe("No connection to the meeting");
  vi.stubGlobal("fetch", async () => new Response());
  await showAfter(false, 10_000);
  expect(host.textContent, "the service answers otherwise").toContain("allow WebSockets");
  expect(await showAfter(true, 0)).toBe("No active presentations");
  act(() => root.unmount());
});

it("tells somebody who has signed in, and may not present, whom to ask", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const text = async (change: () => void) => {
    await act(async () => {
      change();
      root.render(<EmptyView />);
    });
    return host.querySelector("p:nth-of-type(2)")?.textContent;
  };
  connection.isConnected = true;
  expect(await text(() => {}), "a guest").toBeUndefined();
  expect(await text(() => sharedStore.set(userCell, { id: "u", email: "u@example.com" }))).toBe(
    "You are signed in as u@example.com, and can't present here yet. Ask an admin.",
  );
  const admin = { id: "a", name: "Noel", permissionRole: "admin" };
  expect(await text(() => participantsStore.addViewer(admin))).toContain("Ask Noel.");
  const allowed = { ...NO_MEETING_PERMISSIONS, canPresent: true };
  expect(await text(() => sharedStore.set(meetingPermissionsAtom, allowed))).toBeUndefined();
  await act(async () => root.unmount());
});
