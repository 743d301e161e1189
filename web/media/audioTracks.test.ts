// @vitest-environment jsdom
import { expect, test } from "vitest";
import { testFilmFile } from "../../local/media/testFilm";
import { sharedStore } from "../stores/sharedStore";
import { viewerLossOfAtom } from "../stores/viewerLosses";
import { noteAudioTracks } from "./audioTracks";

test.each([
  ["a.mov", "-map 0 -map 1 -map 1 -map 1 -c:a pcm_s16le", 3],
  ["b.mkv", "-map 0 -map 1 -map 1 -c:a libopus", 2],
  ["c.mp4", "-c:a aac", undefined],
  ["d.mp4", false, undefined],
] as const)(
  "%s: a stored copy is known to lack all sound tracks but one",
  async (name, audio, trackCount) => {
    await noteAudioTracks(name, await testFilmFile(name, { seconds: 0.2, audio }));
    expect(sharedStore.get(viewerLossOfAtom)(`uploads/iris/${name}`)).toEqual(
      trackCount ? { trackCount } : {},
    );
  },
);
