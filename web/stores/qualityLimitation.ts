import { atom } from "./sharedStore";

/** What to do about it, by what holds back the quality of a real-time stream. */
export const QUALITY_LIMITATION_NOTES = {
  cpu: "Your computer is busy, so the quality is lower. Close other programs to improve it",
  bandwidth: "Connection quality is poor, turn off real-time streaming to improve performance",
};

export type QualityLimitation = keyof typeof QUALITY_LIMITATION_NOTES;

/** Of what this page itself sends. The desktop engine's is in its status. */
export const qualityLimitationAtom = atom<QualityLimitation | null>(null);
