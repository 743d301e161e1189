export const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

export const isPositiveNumber = (value: unknown): value is number => isFiniteNumber(value) && value > 0;

export const clamp = (value: number, min: number, max: number): number => Math.max(min, Math.min(max, value));

export const roundTo = (value: number, decimals: number): number =>
  Math.round(value * 10 ** decimals) / 10 ** decimals;
