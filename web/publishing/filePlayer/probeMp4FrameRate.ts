import { readFrameRate } from "../../playback/sync/readFrameRate";

/** Of a file that is published: the rate at which the room counts its frames, 0 when unknown. */
export const probeMp4FrameRate = (file: File): Promise<number> => readFrameRate(file);
