/*
 * Computes small 3D scenes from formulas, as lists of coloured splats. Most shapes go through
 * `surface`, which walks a grid and asks a function for the centre, colour and size at each point;
 * the cube places its splats itself. The catalogue at the end holds the functions and not their
 * results, so a scene is computed when its `splats` is called. Nothing is random, so repeated
 * calls give equal scenes.
 */
import type { Splat } from "./splatFile";

type Vector = [number, number, number];
type Colour = [number, number, number];

const TURN = 2 * Math.PI;

/** Scene colours as hue (a fraction of a turn), saturation and lightness. */
function hsl(hue: number, saturation: number, lightness: number): Colour {
  // `offset` selects the channel: 0 for red, 8 for green, 4 for blue. For hue 0, saturation 1 and
  // lightness 0.5, `k` is 0, 8 and 4, the clamped terms are -1, 1 and 1, and the result is [255,
  // 0, 0]. The hue must not be negative, because `%` would keep the sign.
  const channel = (offset: number) => {
    const k = (offset + hue * 12) % 12;
    const chroma = saturation * Math.min(lightness, 1 - lightness);
    return Math.round(255 * (lightness - chroma * Math.max(-1, Math.min(k - 3, 9 - k, 1))));
  };
  return [channel(0), channel(8), channel(4)];
}

/** A splat on each point of a grid over the unit square. Without `size`, they are round. */
function surface(
  rows: number,
  columns: number,
  at: (u: number, v: number) => { centre: Vector; colour: Colour; size: number },
): Splat[] {
  return Array.from({ length: rows * columns }, (_, index) => {
    // The half step samples the middle of each cell, so `u` and `v` never reach 0 or 1. With 12
    // columns, `v` runs from 1/24 to 23/24, and a closed ring has no doubled splat at its seam.
    const u = (Math.floor(index / columns) + 0.5) / rows;
    const v = ((index % columns) + 0.5) / columns;
    const { centre, colour, size } = at(u, v);
    return { centre, colour, scales: [size, size, size] };
  });
}

/** Each face has a colour of its own: right, left, top, bottom, front, back. */
export const CUBE_COLOURS: readonly Colour[] = [
  [230, 30, 30],
  [30, 220, 220],
  [30, 220, 30],
  [220, 30, 220],
  [30, 30, 230],
  [220, 220, 30],
];

/**
 * Six faces of 10 by 10 give 600 splats. The position of a colour in `CUBE_COLOURS` decides its
 * face, so reordering that list moves the colours.
 */
function cube(): Splat[] {
  const side = 10;
  return CUBE_COLOURS.flatMap((colour, face) => {
    // Two faces share an axis, the even one on the positive side: faces 2 and 3 both give axis 1,
    // at 0.5 and -0.5.
    const axis = Math.floor(face / 2);
    return Array.from({ length: side * side }, (_, index): Splat => {
      const centre: Vector = [0, 0, 0];
      const scales: Vector = [0.6 / side, 0.6 / side, 0.6 / side];
      centre[axis] = face % 2 === 0 ? 0.5 : -0.5;
      // The other two axes span the face, with centres from -0.45 to 0.45. Index 37 is column 7
      // and row 3, which gives 0.25 and -0.15.
      centre[(axis + 1) % 3] = ((index % side) + 0.5) / side - 0.5;
      centre[(axis + 2) % 3] = (Math.floor(index / side) + 0.5) / side - 0.5;
      // Flat, so that no face shines through its neighbour.
      scales[axis] = 0.05 / side;
      return { centre, scales, colour };
    });
  });
}

function torusKnot(): Splat[] {
  // The centre line of the tube. It goes twice round the vertical axis while it swings three times
  // in and out, and it closes after one full turn of `t`.
  const along = (t: number): Vector => {
    const radius = 1 + 0.42 * Math.cos(3 * t);
    return [radius * Math.cos(2 * t), 0.42 * Math.sin(3 * t), radius * Math.sin(2 * t)];
  };
  return surface(170, 12, (u, v) => {
    const [x, y, z] = along(u * TURN);
    // A second point slightly further on gives the direction of the curve by difference, without a
    // derivative.
    const [nextX, nextY, nextZ] = along(u * TURN + 0.01);
    const heading = Math.atan2(nextZ - z, nextX - x);
    const slope = Math.atan2(nextY - y, Math.hypot(nextX - x, nextZ - z));
    // `side` and `up` are offsets on a circle of radius 0.17. The centre below turns them by
    // heading and slope so that the circle stays square to the curve; without that, the tube would
    // look pinched where it climbs.
    const side = 0.17 * Math.cos(v * TURN);
    const up = 0.17 * Math.sin(v * TURN);
    return {
      centre: [
        x - side * Math.sin(heading) - up * Math.sin(slope) * Math.cos(heading),
        y + up * Math.cos(slope),
        z + side * Math.cos(heading) - up * Math.sin(slope) * Math.sin(heading),
      ],
      colour: hsl(0.55 + 0.4 * u, 0.75, 0.42 + 0.16 * Math.sin(v * TURN)),
      size: 0.032,
    };
  });
}

function shell(): Splat[] {
  return surface(130, 16, (u, v) => {
    const angle = 3.1 * TURN * u;
    // The shell grows exponentially along its 3.1 turns, from about 0.08 to 1.04.
    const growth = Math.exp(2.6 * u) / 13;
    // The factor stays at 0.18 or more, so the tube never crosses the axis it winds around.
    const ring = growth * (1 + 0.82 * Math.cos(v * TURN));
    // Seven stripes to a turn. Their position depends on `u` alone, so they run around the tube.
    const isStripe = Math.sin(angle * 7) > 0.35;
    return {
      centre: [ring * Math.cos(angle), growth * (0.82 * Math.sin(v * TURN)), ring * Math.sin(angle)],
      colour: isStripe ? hsl(0.05, 0.62, 0.44) : hsl(0.1, 0.55, 0.82 - 0.12 * Math.sin(v * TURN)),
      size: 0.02 + growth * 0.09,
    };
  });
}

function planet(): Splat[] {
  const globe = surface(26, 46, (u, v) => {
    const latitude = (u - 0.5) * Math.PI;
    // Stays within 1.35 either way, which keeps the lightness below between about 0.40 and 0.72.
    // The `v` term makes three whole waves, so the pattern meets itself at the seam.
    const band = Math.sin(latitude * 9) + 0.35 * Math.sin(v * TURN * 3 + latitude * 8);
    return {
      centre: [
        0.62 * Math.cos(latitude) * Math.cos(v * TURN),
        0.62 * Math.sin(latitude),
        0.62 * Math.cos(latitude) * Math.sin(v * TURN),
      ],
      colour: hsl(0.07 + 0.03 * band, 0.6, 0.56 + 0.12 * band),
      size: 0.036,
    };
  });
  const rings = surface(9, 96, (u, v) => {
    // The rings start at 0.86, clear of the globe's radius of 0.62.
    const radius = 0.86 + 0.42 * u;
    const [x, z] = [radius * Math.cos(v * TURN), radius * Math.sin(v * TURN)];
    // The height of 0.3 times `x` tilts the rings. Of the nine rows only the sixth, at `u` 0.61,
    // falls in the dark range and reads as a gap.
    return {
      centre: [x, 0.3 * x, z],
      colour: hsl(0.1, 0.25, u > 0.55 && u < 0.68 ? 0.18 : 0.62 + 0.2 * Math.sin(u * 20)),
      size: 0.022,
    };
  });
  return [...globe, ...rings];
}

function flower(): Splat[] {
  const petals = surface(34, 60, (u, v) => {
    const angle = v * TURN;
    // The absolute cosine peaks six times in a turn, which makes six petals with lengths from 0.25
    // to 1. It is also needed for the fractional power, which is NaN for a negative number.
    const length = 0.25 + 0.75 * Math.abs(Math.cos(angle * 3)) ** 0.7;
    const radius = u * length;
    return {
      centre: [radius * Math.cos(angle), 0.5 * u * u - 0.1 * Math.cos(angle * 6), radius * Math.sin(angle)],
      colour: hsl(0.93 - 0.07 * u, 0.8, 0.36 + 0.34 * u),
      size: 0.012 + 0.022 * u,
    };
  });
  const heart = surface(10, 22, (u, v) => {
    // The square root gives each row an equal area, so the splats do not crowd at the centre.
    const radius = 0.17 * Math.sqrt(u);
    return {
      centre: [radius * Math.cos(v * TURN), 0.12 - 2 * radius * radius, radius * Math.sin(v * TURN)],
      colour: hsl(0.13, 0.95, 0.55 - 0.15 * u),
      size: 0.018,
    };
  });
  return [...petals, ...heart];
}

function helix(): Splat[] {
  const strand = (phase: number, hue: number) =>
    surface(110, 6, (u, v) => {
      // Both strands make 2.5 turns while they rise from -1 to 1. The phase of half a turn puts
      // the second one opposite the first.
      const angle = u * 2.5 * TURN + phase;
      const tube = v * TURN;
      const radius = 0.5 + 0.06 * Math.cos(tube);
      return {
        centre: [radius * Math.cos(angle), 2 * u - 1 + 0.06 * Math.sin(tube), radius * Math.sin(angle)],
        colour: hsl(hue, 0.7, 0.5 + 0.12 * Math.cos(tube)),
        size: 0.026,
      };
    });
  const rungs = surface(25, 14, (u, v) => {
    // The same angle and height as the first strand, so a rung points at both strands. `across`
    // runs from about -0.42 to 0.42, just short of their inner edge at 0.44, and the colour
    // changes halfway.
    const angle = u * 2.5 * TURN;
    const across = 0.9 * (v - 0.5);
    return {
      centre: [across * Math.cos(angle), 2 * u - 1, across * Math.sin(angle)],
      colour: hsl(v < 0.5 ? 0.12 : 0.36, 0.7, 0.6),
      size: 0.024,
    };
  });
  return [...strand(0, 0.58), ...strand(Math.PI, 0.02), ...rungs];
}

export interface SampleScene {
  id: string;
  name: string;
  /** Absent while the scene is being prepared. */
  splats?: () => Splat[];
  /**
   * Independent of `splats`: the paper flower has splats and is still unpublished.
   */
  isPublished: boolean;
}

/** Small enough for a machine without a graphics processor. */
export const SAMPLE_SCENES: readonly SampleScene[] = [
  { id: "colour-cube", name: "Colour cube", splats: cube, isPublished: true },
  { id: "torus-knot", name: "Torus knot", splats: torusKnot, isPublished: true },
  { id: "sea-shell", name: "Sea shell", splats: shell, isPublished: true },
  { id: "harbour-scan", name: "Harbour scan", isPublished: false },
  { id: "ringed-planet", name: "Ringed planet", splats: planet, isPublished: true },
  { id: "paper-flower", name: "Paper flower", splats: flower, isPublished: false },
  { id: "double-helix", name: "Double helix", splats: helix, isPublished: true },
];
