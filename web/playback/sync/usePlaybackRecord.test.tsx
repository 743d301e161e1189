// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { deliver } from "../../realtime/hear";
import { connectWebSocket } from "../../realtime/socket";
import { PLAYBACK_RECORD_EVENT, PLAYBACK_RECORD_REMOVED_EVENT } from "./playbackRecord";
import { testRecord } from "./testing/records";
import { usePlaybackRecord } from "./usePlaybackRecord";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

function Probe() {
  const { active, record, positionAt } = usePlaybackRecord("r1");
  return `${active} ${record?.state} ${positionAt()}`;
}

test("a component follows the room's record, and its removal", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  connectWebSocket("iris");
  const host = document.createElement("div");
  const root = createRoot(host);
  onTestFinished(() => act(() => root.unmount()));
  act(() => root.render(<Probe />));
  const push = (event: string, payload: object) => act(() => deliver(event, payload));
  push(PLAYBACK_RECORD_EVENT, testRecord());
  expect(host.textContent).toBe("true paused 10");
  push(PLAYBACK_RECORD_REMOVED_EVENT, { v: 1, roomId: "r1", epoch: 3 });
  expect(host.textContent).toBe("true undefined null");
});
