/**
 * Contrast themes replace every background colour but the system's own. For parts that nothing but their background
 * draws.
 */
export const CONTRAST_THEME = {
  track: "forced-colors:bg-[color:GrayText]!",
  fill: "forced-colors:bg-[color:Highlight]!",
  thumb: "forced-colors:bg-[color:CanvasText]!",
};
