// @vitest-environment jsdom
import Hls, { type ErrorData } from "hls.js";
import { expect, it, vi } from "vitest";
import { PlaybackMode } from "../../../stores/vocabulary";
import { playStoredFile } from "./playStoredFile";

it("ends with the error that stops a stored file, and with no lesser one", async () => {
  vi.spyOn(Hls, "isSupported").mockReturnValue(true);
  vi.spyOn(Hls.prototype, "attachMedia").mockReturnValue();
  const load = vi.spyOn(Hls.prototype, "loadSource").mockReturnValue();
  const destroy = vi.spyOn(Hls.prototype, "destroy");
  const lifetime = new AbortController();
  const stream = { url: "https://media.test/a.m3u8", mode: PlaybackMode.REMUX };
  const playing = playStoredFile(document.createElement("video"), stream, lifetime.signal);
  const onEnd = vi.fn();
  playing.catch(onEnd);
  await vi.waitFor(() => expect(load).toHaveBeenCalled());
  const hls = load.mock.contexts[0] as Hls;
  const fail = (fatal: boolean, error: Error) =>
    hls.emit(Hls.Events.ERROR, Hls.Events.ERROR, { fatal, error } as ErrorData);

  fail(false, new Error("one segment is late"));
  await Promise.resolve();
  expect([onEnd.mock.calls, destroy.mock.calls]).toEqual([[], []]);
  fail(true, new Error("the file is gone"));
  await expect(playing).rejects.toThrow("the file is gone");
  expect(destroy).toHaveBeenCalledOnce();
  lifetime.abort();
});
