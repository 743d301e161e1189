export const DRAWING_DEFAULTS = {
  /** Also for a colour that a canvas or a review tool does not know. */
  defaultColor: "#FF5733",
  /** Of the shorter side. */
  defaultWidth: 0.005,
  /** Milliseconds that a mark stays. The room's toolbar gives its marks more. */
  defaultTTL: 5_000,
  /** On one presentation. The oldest gives way to the next. */
  maxStrokes: 100,
  /** Between two points of a line, in fractions of the picture. */
  minPointDistance: 0.001,
} as const;
