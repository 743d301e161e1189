// @vitest-environment jsdom
import { act, StrictMode, useEffect } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { ensureWebSocket } from "./socket";
import { testSocket } from "./testSocket";
import { useParticipantsMessages } from "./useParticipantsMessages";

vi.mock("socket.io-client", () => import("./testSocket"));

const heard: string[] = [];

function Part({ name, meetingId }: { name: string; meetingId: string }) {
  const { isConnected, on, off } = useParticipantsMessages(meetingId);
  useEffect(() => {
    const note = () => void heard.push(name);
    on("meeting-joined", note);
    return () => off("meeting-joined", note);
  }, [on, off, name]);
  return isConnected && name;
}

it("gives each part of a page its meeting's events, and takes another meeting's connection for none", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(console, "warn").mockReturnValue();
  window.history.replaceState(null, "", "/web/meeting/a");
  sharedStore.set(userCell, { id: "ann", name: "Ann", email: "" });
  const host = document.createElement("div");
  const root = createRoot(host);
  const show = (meetingId: string, ...names: string[]) =>
    act(async () =>
      root.render(
        <StrictMode>
          {names.map((name) => (
            <Part key={name} name={name} meetingId={meetingId} />
          ))}
        </StrictMode>,
      ),
    );

  ensureWebSocket("ann", { meetingId: "a" });
  testSocket().open("1");
  testSocket().emit("meeting-joined", {});
  await show("a", "list", "pin");
  expect([host.textContent, heard]).toEqual(["listpin", ["list", "pin"]]);
  await show("a", "pin");
  testSocket().emit("meeting-joined", {});
  expect(heard).toEqual(["list", "pin", "pin"]);

  await show("b", "pin");
  expect(host.textContent).toBe("");
  await act(async () => {
    ensureWebSocket("ann", { meetingId: "b" });
    testSocket().open("2");
  });
  expect(host.textContent).toBe("pin");
  await act(async () => root.unmount());
});
