// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { toast } from "../ui/toast";
import { followCapture } from "./followCapture";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const createTrack = (readyState = "live") => ({ readyState, onended: null as (() => void) | null });
type Track = ReturnType<typeof createTrack>;

function end(track: Track): void {
  track.readyState = "ended";
  track.onended?.();
}

test.each<
  [what: string, sound: Track, act: (video: Track, sound: Track) => void, ends: number, warnings: number]
>([
  ["macOS withholds the sound from the start", createTrack("ended"), () => {}, 0, 1],
  ["the sound's permission is withdrawn", createTrack(), (_video, sound) => end(sound), 0, 1],
  ["the window is closed", createTrack(), (video, sound) => [sound, video].forEach(end), 1, 0],
])("%s", (_what, sound, act, ends, warnings) => {
  vi.stubGlobal("navigator", { platform: "MacIntel", userAgent: "" });
  const warn = vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  const video = createTrack();
  const onEnded = vi.fn();
  const capture = { getVideoTracks: () => [video], getAudioTracks: () => [sound] };
  followCapture(capture as unknown as MediaStream, onEnded);
  act(video, sound);
  vi.advanceTimersByTime(1_000);
  expect([onEnded.mock.calls.length, warn.mock.calls.length]).toEqual([ends, warnings]);
  if (warnings) expect(warn.mock.calls[0]?.[1]).toContain("Screen & System Audio Recording");
  vi.unstubAllGlobals();
});
