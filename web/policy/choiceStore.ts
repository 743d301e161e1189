import { browserStorage } from "../platform/browserStorage";
import { onNextUser } from "../stores/formerUser";
import { isSameWorkspaceAtom } from "../stores/renamedWorkspaces";
import { atom, sharedStore, type WritableAtom } from "../stores/sharedStore";
import { provideSignOutCleaner } from "../stores/signOutCleaners";
import { currentWorkspaceSlugAtom, storedWorkspaceSlugAtom } from "../stores/workspaceState";

export type Choice = boolean | null;

/** A view of the current workspace's choice. Writing it holds for this page; `persist` keeps it. */
export interface ChoiceStore {
  stored: WritableAtom<Choice, [Choice], void>;
  persist: (choice: Choice) => void;
  /** Where "off" was chosen, the workspace's default holds again. */
  forgetOff: () => void;
  /** The same for every workspace. */
  forgetEveryOff: () => void;
}

/** Null is the workspace's default, also where an older page has left another choice. */
type ChoiceMap = Readonly<Record<string, Choice>>;

/** Anything unreadable counts as no choice made. */
export function readChoiceMap(key: string): ChoiceMap {
  try {
    const map: unknown = JSON.parse(browserStorage.read(key) ?? "{}");
    if (typeof map !== "object" || map === null || Array.isArray(map)) return {};
    return Object.fromEntries(
      Object.entries(map).filter(([, choice]) => choice === null || typeof choice === "boolean"),
    );
  } catch {
    return {};
  }
}

/** Older pages kept one flag for all workspaces, and only its "true" was a choice. */
export function readLegacyChoiceFlag(key: string): true | null {
  return browserStorage.read(key) === "true" ? true : null;
}

/** Before any workspace is known a choice lasts as long as the page. */
const NO_WORKSPACE = "";
/** The remembered workspace counts until the list has loaded, which may never happen. */
const slugAtom = atom((get) => get(currentWorkspaceSlugAtom) ?? get(storedWorkspaceSlugAtom) ?? NO_WORKSPACE);

/** Replaces also what was chosen under a former slug of the workspace. */
function withChoice(map: ChoiceMap, slug: string, choice: Choice): ChoiceMap {
  const isSame = sharedStore.get(isSameWorkspaceAtom);
  const others = Object.entries(map).filter(([other]) => !isSame(other, slug));
  return { ...Object.fromEntries(others), [slug]: choice };
}

const offChoiceCleaners = new Set<() => void>();
provideSignOutCleaner("protectionChoices", () => {
  for (const clean of offChoiceCleaners) clean();
});

export function workspaceChoiceStorage(
  key: string,
  legacyKey: string,
  /** Whether "off" outlasts the page. */
  { keepsOff = true } = {},
): ChoiceStore {
  const legacyChoice = readLegacyChoiceFlag(legacyKey);

  const withDefaults = (map: ChoiceMap, isForgotten: (slug: string) => boolean): ChoiceMap =>
    Object.fromEntries(
      Object.entries(map).map(([slug, choice]) => [slug, isForgotten(slug) ? choice || null : choice]),
    );
  const choices = atom(withDefaults(readChoiceMap(key), () => !keepsOff));
  const forgetOffChoices = (isForgotten: (slug: string) => boolean, isForgottenHere = isForgotten) => {
    sharedStore.set(choices, (map) => withDefaults(map, isForgottenHere));
    browserStorage.write(key, JSON.stringify(withDefaults(readChoiceMap(key), isForgotten)));
  };
  // The next person at this browser decides for themselves what goes out unprotected.
  const forgetEveryOff = () => forgetOffChoices(() => true);
  offChoiceCleaners.add(forgetEveryOff);
  // A link, or the meeting that opened this window, chooses before the page knows its user.
  const chosenHere = new Set<string>();
  onNextUser(() =>
    forgetOffChoices(
      () => true,
      (slug) => !chosenHere.has(slug),
    ),
  );

  const stored = atom(
    (get): Choice => {
      const slug = get(slugAtom);
      const map = get(choices);
      const isSame = get(isSameWorkspaceAtom);
      const key = Object.hasOwn(map, slug) ? slug : Object.keys(map).find((other) => isSame(other, slug));
      return key === undefined ? legacyChoice : (map[key] ?? null);
    },
    (get, set, choice: Choice) => {
      chosenHere.add(get(slugAtom));
      set(choices, withChoice(get(choices), get(slugAtom), choice));
    },
  );

  return {
    stored,
    persist(choice) {
      sharedStore.set(stored, choice);
      const slug = sharedStore.get(slugAtom);
      if (!slug) return;
      chosenHere.delete(slug);
      // Read anew: another tab may have chosen for another workspace meanwhile.
      browserStorage.write(key, JSON.stringify(withChoice(readChoiceMap(key), slug, choice)));
    },
    forgetOff() {
      const current = sharedStore.get(slugAtom);
      const isSame = sharedStore.get(isSameWorkspaceAtom);
      forgetOffChoices((slug) => isSame(slug, current));
    },
    forgetEveryOff,
  };
}
