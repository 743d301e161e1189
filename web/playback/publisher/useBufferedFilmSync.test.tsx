// @vitest-environment jsdom
import { act, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { type HeldRoom, heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { getPlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { testRecord } from "../sync/testing/records";
import { useBufferedFilmSync } from "./useBufferedFilmSync";

function Probe() {
  useBufferedFilmSync("clip.mp4");
  return null;
}

test.each<[rule: string, room: Partial<HeldRoom>, assetId: string, acknowledged: number[]]>([
  ["the page that presents a film acknowledges each of its records once", {}, "clip", [10, 25]],
  ["another page of the presenter is silent", { isElsewhere: true }, "clip", []],
  ["the record of another film is left alone", {}, "next", []],
])("%s", async (roomId, room, assetId, acknowledged) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const channel = getPlaybackRecordChannel();
  const ack = vi.spyOn(channel, "ack").mockResolvedValue({ sent: true });
  const root = createRoot(document.createElement("div"));
  onTestFinished(() => {
    act(() => root.unmount());
    sharedStore.set(heldRoomAtom, null);
    vi.restoreAllMocks();
  });
  channel.adopt(roomId, testRecord({ roomId, assetId }));
  sharedStore.set(heldRoomAtom, { roomId, pipeline: "buffered", ...room });
  await act(async () =>
    root.render(
      <StrictMode>
        <Probe />
      </StrictMode>,
    ),
  );
  await act(async () => channel.adopt(roomId, testRecord({ roomId, assetId, version: 2, anchorPos: 25 })));
  expect(ack.mock.calls.map(([, { reportedPos }]) => reportedPos)).toEqual(acknowledged);
});
