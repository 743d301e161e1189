// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { DAMClient } from "../../playback/sync/damClient";
import type { StreamEntry } from "../../realtime/events/streams";
import { roomThumbnailsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import type { RoomClient } from "../stage/stageSource";
import { Thumbnail } from "./Thumbnail";

const live = { getStream: () => null, on() {}, off() {} } as unknown as RoomClient;
const file = new DAMClient({ roomId: "7" });

test.each<[string, RoomClient | undefined, Partial<StreamEntry>, boolean]>([
  ["of a presentation that isn't on the stage", undefined, {}, true],
  ["of one with marks that isn't on the stage", undefined, { forensicWatermarkEnabled: true }, false],
  ["of a live video with marks, from the stage", live, { forensicWatermarkEnabled: true }, true],
  ["of a file", file, {}, true],
  ["of a protected file", file, { drmEnabled: true }, false],
])("shows the latest picture or not: %s", (_case, client, protection, isShown) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(roomThumbnailsAtom, { "7": "data:," });
  const stream = { roomId: "7", userId: "tess", userName: "Tess", streamType: "dam", ...protection } as const;
  const host = document.createElement("div");
  const root = createRoot(host);
  const tile = { stream, client, watermark: undefined, totalStreams: 1, onClick() {} };
  act(() => root.render(<Thumbnail {...tile} />));
  expect(host.querySelector("img") !== null).toBe(isShown);
  act(() => root.unmount());
});
