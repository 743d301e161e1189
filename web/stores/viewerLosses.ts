import { keepFileFacts } from "./keptFileFacts";

/** What viewers, or some of them, miss of a file of this computer. */
export interface ViewerLoss {
  /** Of these, they hear the first. */
  trackCount?: number;
  /** In real time, they hear nothing: this browser can't decode it. */
  isUndecodable?: boolean;
  /** Its H.265 is stored as it is. */
  isH265?: boolean;
}

export const { ofFileAtom: viewerLossOfAtom, note: noteViewerLoss } =
  keepFileFacts<ViewerLoss>("tessavon-sound-losses");
