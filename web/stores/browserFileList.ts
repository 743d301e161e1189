import { atom, sharedStore, useAtomValue } from "./sharedStore";
import { provideSignOutCleaner } from "./signOutCleaners";

/** A file of this computer that the participant may present from the browser. */
export interface BrowserFile {
  id: string;
  file: File;
  name: string;
  /** In milliseconds; files added together differ by one each, so that their order holds. */
  addedAt: number;
  thumbnailUrl?: string;
  keyframeGapSec?: number;
}

interface BrowserFileList {
  files: BrowserFile[];
  selectedId: string | null;
  presentingId: string | null;
}

const EMPTY: BrowserFileList = { files: [], selectedId: null, presentingId: null };

export const localFileListAtom = atom(EMPTY);

export const selectedBrowserFileAtom = atom((get) => {
  const { files, selectedId } = get(localFileListAtom);
  return files.find(({ id }) => id === selectedId)?.file;
});

const change = (next: (list: BrowserFileList) => Partial<BrowserFileList>) =>
  sharedStore.set(localFileListAtom, (list) => ({ ...list, ...next(list) }));

const describe = (id: string, facts: Partial<BrowserFile>) =>
  change(({ files }) => ({ files: files.map((one) => (one.id === id ? { ...one, ...facts } : one)) }));

const unless = (id: string, held: string | null) => (held === id ? null : held);

export const browserFileList = {
  addFiles(added: ArrayLike<File>): BrowserFile[] {
    const now = Date.now();
    const records = Array.from(added, (file, index) => ({
      id: crypto.randomUUID(),
      file,
      name: file.name,
      addedAt: now - index,
    }));
    change(({ files }) => ({ files: [...files, ...records] }));
    return records;
  },
  setFile: (id: string, file: File) => describe(id, { file }),
  setThumbnail: (id: string, thumbnailUrl: string) => describe(id, { thumbnailUrl }),
  setKeyframeGap: (id: string, keyframeGapSec: number) => describe(id, { keyframeGapSec }),
  remove: (id: string) =>
    change(({ files, selectedId, presentingId }) => ({
      files: files.filter((one) => one.id !== id),
      selectedId: unless(id, selectedId),
      presentingId: unless(id, presentingId),
    })),
  select: (selectedId: string | null) => change(() => ({ selectedId })),
  setPresenting: (presentingId: string | null) => change(() => ({ presentingId })),
  presentSelected: () => change(({ selectedId }) => ({ presentingId: selectedId })),
  clear: () => sharedStore.set(localFileListAtom, EMPTY),
} as const;

provideSignOutCleaner("localFiles", browserFileList.clear);

export const useLocalFileListValue = () => useAtomValue(localFileListAtom);

/** @public */
export function useBrowserFileList() {
  return { ...useLocalFileListValue(), ...browserFileList };
}
