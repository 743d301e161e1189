import { streamNameFromFile } from "../lib/fileNames";
import { browserStorage } from "../platform/browserStorage";
import { atom, sharedStore } from "./sharedStore";

const KEY = "tessavon-sound-losses";
const MAX_FILES = 100;

/** What viewers won't hear of a file of this computer. */
export interface SoundLoss {
  /** Of these, they hear the first. */
  trackCount?: number;
  /** In real time, they hear nothing: this browser can't decode it. */
  isUndecodable?: boolean;
}

type SoundLosses = Readonly<Record<string, SoundLoss>>;

function readLosses(): SoundLosses {
  try {
    return { ...JSON.parse(browserStorage.read(KEY) ?? "{}") };
  } catch {
    return {};
  }
}

/** By the file's id. Kept, as stored files are presented days later, and the service knows nothing of it. */
const soundLossesAtom = atom(readLosses());

export const soundLossOfAtom = atom((get) => {
  const losses = get(soundLossesAtom);
  return (id: string): SoundLoss => losses[streamNameFromFile(id)] ?? {};
});

export function noteSoundLoss(id: string, loss: SoundLoss): void {
  const key = streamNameFromFile(id);
  const { [key]: known, ...others } = sharedStore.get(soundLossesAtom);
  const losses = Object.fromEntries(
    [...Object.entries(others), [key, { ...known, ...loss }]].slice(-MAX_FILES),
  );
  sharedStore.set(soundLossesAtom, losses);
  browserStorage.write(KEY, JSON.stringify(losses));
}
