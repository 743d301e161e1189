import { streamNameFromFile } from "../lib/fileNames";
import { browserStorage } from "../platform/browserStorage";
import { atom, sharedStore } from "./sharedStore";

const KEY = "tessavon-sound-losses";
const MAX_FILES = 100;

/** What viewers, or some of them, miss of a file of this computer. */
export interface ViewerLoss {
  /** Of these, they hear the first. */
  trackCount?: number;
  /** In real time, they hear nothing: this browser can't decode it. */
  isUndecodable?: boolean;
  /** Its H.265 is stored as it is. */
  isH265?: boolean;
}

type ViewerLosses = Readonly<Record<string, ViewerLoss>>;

function readLosses(): ViewerLosses {
  try {
    return { ...JSON.parse(browserStorage.read(KEY) ?? "{}") };
  } catch {
    return {};
  }
}

/** By the file's id. Kept, as stored files are presented days later, and the service knows nothing of it. */
const viewerLossesAtom = atom(readLosses());

export const viewerLossOfAtom = atom((get) => {
  const losses = get(viewerLossesAtom);
  return (id: string): ViewerLoss => losses[streamNameFromFile(id)] ?? {};
});

export function noteViewerLoss(id: string, loss: ViewerLoss): void {
  const key = streamNameFromFile(id);
  const { [key]: known, ...others } = sharedStore.get(viewerLossesAtom);
  const losses = Object.fromEntries(
    [...Object.entries(others), [key, { ...known, ...loss }]].slice(-MAX_FILES),
  );
  sharedStore.set(viewerLossesAtom, losses);
  browserStorage.write(KEY, JSON.stringify(losses));
}
