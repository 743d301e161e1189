// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { useAtomValue } from "../../stores/sharedStore";
import { openMeetingStreams } from "./meetingStreams";
import { streamsAtom } from "./streamsState";
import { useMirisWatch } from "./useMirisWatch";

const watchStream = vi.fn().mockResolvedValue({});

function Page() {
  useMirisWatch(useAtomValue(streamsAtom), watchStream);
  return null;
}

it("watches a scene once more that is presented anew in the same room", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const streams = openMeetingStreams({ endOwnPresentation() {}, requestList() {} });
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Page />));
  onTestFinished(async () => {
    await act(async () => root.unmount());
    streams.close();
  });
  const scene = { roomId: "7", userId: "ann", userName: "Ann", streamType: "miris" } as StreamEntry;
  await act(async () => streams.takeStarted(scene));
  await act(async () => streams.takeStopped("7", "ann", undefined, "superseded"));
  expect(watchStream).toHaveBeenCalledTimes(1);
  await act(async () => streams.takeStarted(scene));
  expect(watchStream).toHaveBeenCalledTimes(2);
});
