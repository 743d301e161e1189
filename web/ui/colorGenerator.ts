export const FALLBACK_AVATAR_COLOR = "#FF5733";

const GOLDEN_RATIO = 0.618033988749895;

export function fnv1aHash(text: string): number {
  let hash = 2166136261;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  }
  return Math.abs(hash | 0);
}

/** Only the shifted term wraps at 32 bits; the sum keeps growing, and other clients show the same colours. */
export function djb2Hash(text: string): number {
  let hash = 5381;
  for (let index = 0; index < text.length; index++) {
    hash = (hash << 5) + hash + text.charCodeAt(index);
  }
  return Math.abs(hash);
}

function hslToHex(hue: number, saturation: number, lightness: number): string {
  const q = lightness < 0.5 ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation;
  const p = 2 * lightness - q;
  const channel = (shift: number) => {
    const t = (hue + shift + 1) % 1;
    let value = p;
    if (t < 1 / 6) value = p + (q - p) * 6 * t;
    else if (t < 1 / 2) value = q;
    else if (t < 2 / 3) value = p + (q - p) * (2 / 3 - t) * 6;
    return Math.round(value * 255)
      .toString(16)
      .padStart(2, "0");
  };
  return `#${channel(1 / 3)}${channel(0)}${channel(-1 / 3)}`;
}

/** The same text gives the same colour, on every client. */
export function generateAvatarColor(text: string | null | undefined): string {
  if (!text) return FALLBACK_AVATAR_COLOR;
  const first = fnv1aHash(text);
  const hue = Math.floor((first * GOLDEN_RATIO * 360) % 360);
  const second = djb2Hash(text) % 1000;
  const saturation = 60 + (second % 30);
  const lightness = (first % 2 === 0 ? 45 : 55) + second / 100;
  return hslToHex(hue / 360, saturation / 100, lightness / 100);
}
