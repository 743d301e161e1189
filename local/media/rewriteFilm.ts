// Changes that editors make to a film without touching its media, and ffmpeg can't.
import { type BoxEntry, childBoxes, findBox, listBoxes } from "../../web/media/container/boxes";
import { parseMoov } from "../../web/media/container/parseMoov";
import { type MovTrack, totalTicks } from "../../web/media/container/sampleTable";
import { fromFirstFrame } from "./assertSameFilm";
import type { InspectedFilm } from "./inspectFilm";
import { box, uint32s } from "./writeBoxes";

/** Counted from where the track starts now. Without a start, nothing is shown for as long. */
export type Edit = [startSec: number | null, seconds: number];

/**
 * Box types that rewriteTracks opens to reach the boxes inside them. A replacement for a box in a
 * container that isn't listed here would never be reached, as other boxes are copied whole.
 */
const CONTAINERS = ["trak", "edts", "mdia", "minf", "stbl"];

/** Replaces the edit of each track, or only of those with a handler. */
export function withEdits(film: Buffer, edits: Edit[], handlerType?: string): Promise<Buffer> {
  // A track that is left out returns no replacements, so it's put together again from its own
  // boxes.
  return rewriteTracks(film, ({ timescale, editMediaTime = 0, ...track }) => {
    if (handlerType && track.handlerType !== handlerType) return {};
    // Media times count in the track's timescale, and -1 marks an empty edit. With a timescale of
    // 12800 and a start at 1024, the edit [6.2, 4] gets the media time 1024 + 79360 = 80384 and a
    // duration of 4000.
    const entries = edits.map(([startSec, seconds]) =>
      elstEntry(startSec === null ? -1 : editMediaTime + startSec * timescale, seconds),
    );
    return { elst: table("elst", entries) };
  });
}

/** How players show a film with these edits. ffmpeg shows the start of the media where there is nothing. */
export function playEdits(film: InspectedFilm, edits: Edit[], handlerType?: string): InspectedFilm {
  // Goes through the edits in order and moves the items that each one covers, so an item that two
  // edits cover comes out twice. With the edits [0, 3.2], [null, 0.8] and [6.2, 4], the third
  // begins at 4 s and moves its items by -2.2 s: one at 6.2 s lands at 4 s, and one at 10.2 s
  // would land at 8 s, where the edit is over.
  const play = <Item>(
    items: Item[],
    timeOf: (item: Item) => number,
    at: (item: Item, timeSec: number) => Item,
  ) => {
    let shownAtSec = 0;
    return edits.flatMap(([startSec, seconds]) => {
      // Without a start this is -Infinity, which puts every item before the window, so the gap
      // stays empty.
      const movedSec = shownAtSec - (startSec ?? Infinity);
      shownAtSec += seconds;
      return items.flatMap((item) => {
        const timeSec = timeOf(item) + movedSec;
        // The window is shifted 1 ms early at both ends. Rounding errors thus neither lose an item
        // right at the start nor let in one right at the end.
        return timeSec > shownAtSec - seconds - 0.001 && timeSec < shownAtSec - 0.001
          ? at(item, timeSec)
          : [];
      });
    });
  };
  const { frames, beeps } = fromFirstFrame(film);
  // Edits of the sound alone leave the frames at their times.
  return {
    ...film,
    frames:
      handlerType === "soun"
        ? frames
        : play(
            frames,
            ({ timeSec }) => timeSec,
            (frame, timeSec) => ({ ...frame, timeSec }),
          ),
    beeps: play(
      beeps,
      (timeSec) => timeSec,
      (_beep, timeSec) => timeSec,
    ),
  };
}

/** Puts two films with the same tracks together. Each sample keeps its own description. */
export async function joinFilms(film: Buffer, next: Buffer): Promise<Buffer> {
  // The media of the second film go where the moov of the first one began, so this is also the
  // base for their new offsets.
  const joinedAt = findMoov(film).start;
  const media = listBoxes(next).find(({ type }) => type === "mdat") as BoxEntry;
  const moov = findMoov(next);
  const traks = childBoxes(next, moov).filter(({ type }) => type === "trak");
  const { tracks } = await parseMoov(next.subarray(moov.start));

  const joined = await rewriteTracks(film, (track, index, trak) => {
    // Tracks are paired by position, so both films need them in the same order. The first film's
    // mdhd stays in force, so the times of both must count in the same timescale.
    const nextTrack = tracks[index] as MovTrack;
    const both = [track, nextTrack];
    const count = track.stsz.length;
    const endTicks = totalTicks(track.stts);
    // Offsets in the first film stay valid, as nothing before its moov moves. If the second film's
    // mdat starts at 40 and lands at 5000, its sample at 48 is found at 5008.
    const offsets = [
      ...track.sampleOffsets,
      ...nextTrack.sampleOffsets.map((at) => at - media.start + joinedAt),
    ];
    // Each sample becomes a chunk of its own, so that stco can list one offset per sample, and
    // stsc switches to the second description at chunk count + 1. Sample numbers in stss start at
    // 1: after 150 samples, the second film's first one is number 151. Its edit likewise starts
    // after all ticks of the first film's media, not just those that were shown.
    return {
      elst: table(
        "elst",
        both.map(({ editMediaTime = 0, editEndTime = 0, timescale }, position) =>
          elstEntry(position * endTicks + editMediaTime, (editEndTime - editMediaTime) / timescale),
        ),
      ),
      stsd: box("stsd", uint32s(0, 2), sampleEntry(film, trak), sampleEntry(next, traks[index] as BoxEntry)),
      stts: table(
        "stts",
        both.flatMap(({ stts }) => stts.map((run) => [run.count, run.duration])),
      ),
      ctts: table(
        "ctts",
        both.flatMap(({ ctts = [] }) => ctts.map((run) => [run.count, run.duration])),
      ),
      stss: table(
        "stss",
        both.flatMap(({ keyframeSamples }, position) =>
          keyframeSamples.map((sample) => [position * count + sample + 1]),
        ),
      ),
      stsz: box("stsz", uint32s(0, 0, offsets.length, ...track.stsz, ...nextTrack.stsz)),
      stsc: table("stsc", [
        [1, 1, 1],
        [count + 1, 1, 2],
      ]),
      stco: table(
        "stco",
        offsets.map((offset) => [offset]),
      ),
    };
  });
  // The first film up to its moov, the second film's mdat with its header, then the new moov. This
  // order must match the offsets computed above.
  const parts = [
    film.subarray(0, joinedAt),
    next.subarray(media.start, media.end),
    joined.subarray(joinedAt),
  ];
  return Buffer.concat(parts);
}

/** Writes the moov anew, with the boxes that `change` returns in place of a track's own. */
async function rewriteTracks(
  film: Buffer,
  change: (track: MovTrack, index: number, trak: BoxEntry) => Partial<Record<string, Buffer>>,
): Promise<Buffer> {
  const moov = findMoov(film);
  const { tracks } = await parseMoov(film.subarray(moov.start));
  // Builds a box again from the inside out, so that the size of each parent fits its changed
  // children. It replaces only boxes that exist: a track without an elst doesn't gain one.
  const rewrite = (parent: BoxEntry, changed: Partial<Record<string, Buffer>>): Buffer => {
    const children = childBoxes(film, parent).map((child) => {
      const isContainer = CONTAINERS.includes(child.type);
      return (
        changed[child.type] ?? (isContainer ? rewrite(child, changed) : film.subarray(child.start, child.end))
      );
    });
    return box(parent.type, ...children);
  };
  const traks = childBoxes(film, moov).filter(({ type }) => type === "trak");
  const children = childBoxes(film, moov).map((child) => {
    // Only traks count towards the index, which must match the order of the parsed tracks. Any
    // other box, such as mvhd, finds no track and is copied as it is.
    const index = traks.findIndex(({ start }) => start === child.start);
    const track = tracks[index];
    return track ? rewrite(child, change(track, index, child)) : film.subarray(child.start, child.end);
  });
  return Buffer.concat([film.subarray(0, moov.start), box("moov", ...children)]);
}

/** It must come last, so that the media stay where they are. */
function findMoov(film: Buffer): BoxEntry {
  // With nothing behind it, the moov can grow or shrink without shifting a single sample.
  const last = listBoxes(film).at(-1);
  if (last?.type !== "moov") throw new Error("The film doesn't end with its moov");
  return last;
}

/**
 * The leading zero is the version and flags; the count is that of entries, not of words.
 */
const table = (type: string, entries: number[][]) => box(type, uint32s(0, entries.length, ...entries.flat()));

/** Films by ffmpeg have a movie timescale of 1000. */
const elstEntry = (mediaTime: number, seconds: number) => [
  Math.round(seconds * 1000),
  Math.round(mediaTime),
  0x1_0000,
];

function sampleEntry(film: Buffer, trak: BoxEntry): Buffer {
  const stsd = findBox(film, trak, "mdia", "minf", "stbl", "stsd") as BoxEntry;
  // Skips the version, flags and entry count. joinFilms writes a count of 2 itself, so each film
  // must have exactly one entry here.
  return film.subarray(stsd.body + 8, stsd.end);
}
