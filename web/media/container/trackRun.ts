import { type BoxEntry, findBox, readUint64, viewOf } from "./boxes";

/** What a fragment says about one sample; undefined where it leaves that to the track's defaults. */
export interface RunSample {
  duration?: number;
  size?: number;
  flags?: number;
}

export interface TrackRun {
  trackId: number;
  /** In ticks of the track. */
  decodeTime: number;
  /** Where the samples begin, from the start of the "moof" box. */
  dataOffset: number;
  /** In order. The count comes from the file, so a reader must stop where the data ends. */
  samples: Iterable<RunSample>;
}

/** Reads the first run of a track fragment. Returns undefined when one of its boxes is missing. */
export function readTrackRun(bytes: Uint8Array, traf: BoxEntry): TrackRun | undefined {
  const view = viewOf(bytes);
  const [tfhd, tfdt, trun] = ["tfhd", "tfdt", "trun"].map((type) => findBox(bytes, traf, type));
  if (!tfhd || !tfdt || !trun) return undefined;

  const header = optionalFields(view, tfhd, tfhd.body + 8);
  header.skip(0x1, 8);
  header.skip(0x2, 4);
  const defaults = { duration: header.read(0x8), size: header.read(0x10), flags: header.read(0x20) };

  const fields = optionalFields(view, trun, trun.body + 8);
  const dataOffset = fields.read(0x1) ?? 0;
  const firstFlags = fields.read(0x4);
  const count = view.getUint32(trun.body + 4);
  return {
    trackId: view.getUint32(tfhd.body + 4),
    decodeTime:
      view.getUint8(tfdt.body) === 1 ? readUint64(view, tfdt.body + 4) : view.getUint32(tfdt.body + 4),
    dataOffset: dataOffset | 0,
    samples: {
      *[Symbol.iterator]() {
        const perSample = optionalFields(view, trun, fields.position());
        for (let index = 0; index < count; index++) {
          const sample = {
            duration: perSample.read(0x100) ?? defaults.duration,
            size: perSample.read(0x200) ?? defaults.size,
            flags: perSample.read(0x400) ?? (index === 0 ? firstFlags : undefined) ?? defaults.flags,
          };
          perSample.skip(0x800, 4);
          if (perSample.position() > trun.end) return;
          yield sample;
        }
      },
    },
  };
}

/** Reads 32-bit fields that follow each other, each there if the box has its flag. */
function optionalFields(view: DataView, { body, end }: BoxEntry, start: number) {
  const flags = view.getUint32(body);
  let at = start;
  return {
    position: () => at,
    skip(flag: number, length: number) {
      if (flags & flag) at += length;
    },
    read(flag: number): number | undefined {
      if (!(flags & flag)) return undefined;
      at += 4;
      return at <= end ? view.getUint32(at - 4) : undefined;
    },
  };
}
