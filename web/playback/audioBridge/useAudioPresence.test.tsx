// @vitest-environment jsdom
import Hls from "hls.js";
import { act, useRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import type { HlsPort } from "../player/hlsPort";
import { DAMClient } from "../sync/damClient";
import { useAudioPresence } from "./useAudioPresence";

function Player({ client, port }: { client: DAMClient; port: HlsPort }) {
  useAudioPresence(useRef(document.createElement("video")), client, true, port, 0);
  return null;
}

test("a film without a sound track counts as silent, though its manifest names no codecs", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const listeners = new Map<string, (event: string, tracks: object) => void>();
  const hls = {
    levels: [{}],
    allAudioTracks: [],
    on: (event: string, listener: () => void) => listeners.set(event, listener),
    off() {},
  };
  const client = new DAMClient({ roomId: "71" });
  const port = { instance: hls } as unknown as HlsPort;
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Player client={client} port={port} />));
  const heard = [{ video: {} }, { audiovideo: {} }, { video: {} }, { video: {}, audio: {} }].map((tracks) => {
    listeners.get(Hls.Events.BUFFER_CODECS)?.("", tracks);
    return client.getStream()?.hasAudio;
  });
  expect(heard).toEqual([false, true, false, true]);
  act(() => root.unmount());
});
