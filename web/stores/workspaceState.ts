import { browserStorage, tabStorage } from "../platform/browserStorage";
import { isTabOfLastUser, onNextUser } from "./formerUser";
import { atom, followAtom, sharedStore } from "./sharedStore";

export const PERSONAL_WORKSPACE_SLUG = "me";
export const LAST_WORKSPACE_KEY = "lastWorkspace";
export const PER_USER_WORKSPACE_KEY_PREFIX = `${LAST_WORKSPACE_KEY}:user:`;

/**
 * A workspace in this browser's storage is somebody's choice. Pages once wrote down also the only one, and whoever joined
 * another company later went on presenting for the first, so what they left is forgotten once.
 */
export const WORKSPACE_IS_CHOSEN_KEY = "tessavon-workspace-is-chosen";
if (browserStorage.read(WORKSPACE_IS_CHOSEN_KEY) === null) {
  for (const key of browserStorage.keys()) {
    if (key.startsWith(LAST_WORKSPACE_KEY)) browserStorage.write(key, null);
  }
  browserStorage.write(WORKSPACE_IS_CHOSEN_KEY, "true");
}

/** The remembered choice: this tab's, which a reload must not change for another tab's, else this browser's. */
export const storedWorkspaceSlugAtom = atom(
  (isTabOfLastUser ? tabStorage.read(LAST_WORKSPACE_KEY) : null) ?? browserStorage.read(LAST_WORKSPACE_KEY),
);
followAtom(storedWorkspaceSlugAtom, (slug) => tabStorage.write(LAST_WORKSPACE_KEY, slug));

/** The workspace in effect, known once the list of workspaces has loaded. */
export const currentWorkspaceSlugAtom = atom<string | null>(null);

/** A link has named an organisation. The personal workspace protects nothing, and is no reason to leave one's own. */
let isLinked = false;

/** Where a link wants its reader to work, whoever used this browser before. */
export function setLinkedWorkspace(slug: string): void {
  isLinked = slug !== PERSONAL_WORKSPACE_SLUG;
  sharedStore.set(storedWorkspaceSlugAtom, slug);
  sharedStore.set(currentWorkspaceSlugAtom, slug);
  browserStorage.write(LAST_WORKSPACE_KEY, slug);
}

onNextUser(() => {
  if (isLinked) return;
  sharedStore.set(storedWorkspaceSlugAtom, null);
  browserStorage.write(LAST_WORKSPACE_KEY, null);
});

/** Null in the personal workspace and while the record loads. */
export const currentOrganizationIdAtom = atom<string | null>(null);

/** Nobody has chosen the workspace in effect, and there may be another one to present for. */
export const isWorkspaceUnchosenAtom = atom(false);

/** What a request to present names. Without a choice that is nothing: the service then asks whoever has several. */
export const presentingWorkspaceAtom = atom((get) =>
  get(isWorkspaceUnchosenAtom)
    ? { organizationId: null, workspaceSlug: null }
    : { organizationId: get(currentOrganizationIdAtom), workspaceSlug: get(currentWorkspaceSlugAtom) },
);

/** Requests name the right workspace from now on. Before, the service would list another one's files. */
export const isWorkspaceKnownAtom = atom((get) => {
  const slug = get(currentWorkspaceSlugAtom);
  return slug === PERSONAL_WORKSPACE_SLUG || Boolean(slug && get(currentOrganizationIdAtom));
});

/**
 * Set in a page that holds films and settings of its organisation. One that the person has lost stays in effect there
 * until the page is loaded anew: nothing of one workspace may reach the next.
 */
export const keepsLostWorkspaceAtom = atom(false);
/** The name of the organisation that is in effect though the person is no longer a member. */
export const lostWorkspaceAtom = atom<string | null>(null);

export const workspaceSwitchingAtom = atom(false);

export function storeUserWorkspace(userId: string, slug: string | null): void {
  browserStorage.write(PER_USER_WORKSPACE_KEY_PREFIX + userId, slug);
}

export function readUserWorkspace(userId: string): string | null {
  return userId ? browserStorage.read(PER_USER_WORKSPACE_KEY_PREFIX + userId) : null;
}

export function organizationHeader(): Record<string, string> {
  const id = sharedStore.get(currentOrganizationIdAtom);
  return id ? { "x-organization-id": id } : {};
}
