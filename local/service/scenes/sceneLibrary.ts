import { mkdirSync, readdirSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { SAMPLE_SCENES, type SampleScene } from "./sampleScenes";
import { type Splat, sampleSplatFile, writeSplatFile } from "./splatFile";

const EXTENSION = ".splat";
const THUMBNAIL_SPLATS = 1200;
const THUMBNAIL_SIZE = 64;

type Scene = Omit<SampleScene, "splats"> & { read?: () => Promise<Buffer> };

/** The scenes that can be presented: generated ones, and the ".splat" files of a folder. */
export function openSceneLibrary(folder: string) {
  mkdirSync(folder, { recursive: true });
  const samples: Scene[] = SAMPLE_SCENES.map(({ splats, ...scene }) => ({
    ...scene,
    ...(splats && { read: async () => writeSplatFile(splats()) }),
  }));

  const files = (): Scene[] =>
    readdirSync(folder)
      .filter((name) => name.toLowerCase().endsWith(EXTENSION))
      .map((name) => ({
        id: `file-${name}`,
        name: basename(name, name.slice(-EXTENSION.length)),
        read: () => readFile(join(folder, name)),
        isPublished: true,
      }));

  const all = () => [...files(), ...samples];
  return {
    folder,
    all,
    find: (id: string) => all().find((scene) => scene.id === id),
  };
}

/** Seen from the corner where the viewer's camera starts. */
function project({ centre: [x, y, z], scales, colour }: Splat) {
  const depth = (x + y + z) / Math.sqrt(3);
  return {
    depth,
    x: (x - z) / Math.SQRT2,
    y: (x + z - 2 * y) / Math.sqrt(6),
    radius: 1.6 * Math.max(...scales),
    colour,
  };
}

/** An SVG image of a scene, on black. */
export function drawSceneThumbnail(file: Buffer): string {
  const splats = sampleSplatFile(file, THUMBNAIL_SPLATS)
    .map(project)
    .sort((a, b) => a.depth - b.depth);
  const span = (values: number[]) => [Math.min(...values), Math.max(...values)] as const;
  const [left, right] = span(splats.map(({ x }) => x));
  const [top, bottom] = span(splats.map(({ y }) => y));
  const size = 1.15 * Math.max(right - left, bottom - top, Number.MIN_VALUE);
  const scale = THUMBNAIL_SIZE / size;
  const place = (value: number, from: number, to: number) =>
    (value - (from + to) / 2) * scale + THUMBNAIL_SIZE / 2;
  const circles = splats.map(({ x, y, radius, colour }) => {
    const at = `cx="${place(x, left, right).toFixed(1)}" cy="${place(y, top, bottom).toFixed(1)}"`;
    return `<circle ${at} r="${Math.max(0.6, radius * scale).toFixed(1)}" fill="rgb(${colour.join()})"/>`;
  });
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${THUMBNAIL_SIZE} ${THUMBNAIL_SIZE}"><path d="M0 0h64v64H0z"/>${circles.join("")}</svg>`;
}
