import { streamNameFromFile } from "../lib/fileNames";
import { browserStorage } from "../platform/browserStorage";
import { atom, sharedStore } from "./sharedStore";

const MAX_FILES = 100;

/** Facts by the file's id. Kept, as stored files are presented days later, and the service knows nothing of them. */
export function keepFileFacts<Facts extends object>(storageKey: string) {
  function read(): Readonly<Record<string, Partial<Facts>>> {
    try {
      return { ...JSON.parse(browserStorage.read(storageKey) ?? "{}") };
    } catch {
      return {};
    }
  }
  const factsAtom = atom(read());
  if (typeof window !== "undefined")
    window.addEventListener("storage", ({ key }) => {
      if (key === storageKey) sharedStore.set(factsAtom, read());
    });
  function write(facts: ReturnType<typeof read>): void {
    sharedStore.set(factsAtom, facts);
    browserStorage.write(storageKey, JSON.stringify(facts));
  }
  return {
    ofFileAtom: atom((get) => {
      const facts = get(factsAtom);
      return (id: string): Partial<Facts> => facts[streamNameFromFile(id)] ?? {};
    }),
    isAnyFile: (isMeant: (facts: Partial<Facts>) => boolean): boolean =>
      Object.values(sharedStore.get(factsAtom)).some(isMeant),
    note(id: string, given: Partial<Facts>): void {
      const key = streamNameFromFile(id);
      const { [key]: known, ...others } = sharedStore.get(factsAtom);
      const latest = [...Object.entries(others), [key, { ...known, ...given }]].slice(-MAX_FILES);
      write(Object.fromEntries(latest));
    },
    forget(id: string): void {
      const { [streamNameFromFile(id)]: _, ...others } = sharedStore.get(factsAtom);
      write(others);
    },
    forgetAll: () => write({}),
  };
}
