import { useCallback, useEffect, useLayoutEffect, useMemo } from "react";
import { isForbiddenOrNotFound } from "../api/errors";
import type { WorkspaceListEntry } from "../api/workspacesApi";
import { currentUserIdAtom, userAtom } from "../stores/identityState";
import { isSameWorkspaceAtom } from "../stores/renamedWorkspaces";
import { atom, sharedStore, useAtomValue } from "../stores/sharedStore";
import {
  currentOrganizationIdAtom,
  currentWorkspaceSlugAtom,
  LAST_WORKSPACE_KEY,
  PERSONAL_WORKSPACE_SLUG,
  readUserWorkspace,
  storedWorkspaceSlugAtom,
  storeUserWorkspace,
} from "../stores/workspaceState";
import { useWorkspace, useWorkspaces } from "./workspaceQueries";
import { resolveWorkspaceSlug } from "./workspaceSelection";

export function setWorkspaceSlug(slug: string): void {
  sharedStore.set(storedWorkspaceSlugAtom, slug);
  try {
    window.localStorage.setItem(LAST_WORKSPACE_KEY, slug);
  } catch (error) {
    console.warn("[workspaceStore] Could not persist workspace selection:", error);
  }
}

/** The remembered choice, which need not be the workspace in effect. */
export function useWorkspaceSlug() {
  return { slug: useAtomValue(storedWorkspaceSlugAtom), setSlug: setWorkspaceSlug };
}

/** Returns a function that turns a stored slug into the listed one: an admin may have changed it since. */
export function useListedSlug(workspaces: readonly WorkspaceListEntry[] | undefined) {
  const isSame = useAtomValue(isSameWorkspaceAtom);
  return useCallback(
    (stored: string | null) =>
      workspaces?.find(({ slug }) => stored !== null && isSame(slug, stored))?.slug ?? stored,
    [workspaces, isSame],
  );
}

/**
 * Workspaces that the service listed and then refused. Without them an owner whose organisation is refused
 * would resolve to it again and again. A new list gives each another chance.
 */
const refusedAtom = atom<{ listedAt: number; slugs: readonly string[] }>({ listedAt: 0, slugs: [] });

/** At least one mounted component must use this for the page's requests to follow the choice. */
export function useCurrentWorkspace(enabled = true) {
  const { slug: stored, setSlug } = useWorkspaceSlug();
  const { data: workspaces, dataUpdatedAt: listedAt, isLoading: isListLoading } = useWorkspaces(enabled);
  const listedSlugOf = useListedSlug(workspaces);
  const remembered = listedSlugOf(stored);
  const refused = useAtomValue(refusedAtom);
  const userId = useAtomValue(userAtom)?.id;
  const isSomebodyHere = useAtomValue(currentUserIdAtom) !== null;

  const usable = useMemo(
    () =>
      refused.listedAt === listedAt
        ? workspaces?.filter((entry) => !refused.slugs.includes(entry.slug))
        : workspaces,
    [workspaces, listedAt, refused],
  );
  const slug = useMemo(
    () => resolveWorkspaceSlug(remembered, usable, listedSlugOf(userId ? readUserWorkspace(userId) : null)),
    [remembered, usable, userId, listedSlugOf],
  );

  useEffect(() => {
    if (remembered !== null && remembered !== stored) setSlug(remembered);
  }, [remembered, stored, setSlug]);

  useEffect(() => {
    if (remembered === null && userId && usable?.length) setSlug(slug);
  }, [remembered, userId, usable, slug, setSlug]);

  // A link can name one that isn't.
  const isOwn = remembered === PERSONAL_WORKSPACE_SLUG || slug === remembered;
  useEffect(() => {
    if (userId && remembered !== null && workspaces && isOwn) storeUserWorkspace(userId, remembered);
  }, [userId, remembered, workspaces, isOwn]);

  const record = useWorkspace(slug, enabled && workspaces !== undefined);

  const fallBack = useCallback(() => {
    sharedStore.set(refusedAtom, (last) => ({
      listedAt,
      slugs: last.listedAt === listedAt ? [...last.slugs, slug] : [slug],
    }));
    setSlug(PERSONAL_WORKSPACE_SLUG);
  }, [listedAt, slug, setSlug]);
  const isRefused = slug !== PERSONAL_WORKSPACE_SLUG && isForbiddenOrNotFound(record.error);
  useEffect(() => {
    if (isRefused) fallBack();
  }, [isRefused, fallBack]);

  // A page that is still shown during a sign-out must not write the former user's workspace back.
  const organizationId = (isSomebodyHere && record.data?.organization?.id) || null;
  const resolvedSlug = workspaces ? slug : null;
  const publishedSlug = isSomebodyHere ? resolvedSlug : null;
  // Ahead of the effects that send requests: one for the next workspace must not name the former organisation.
  useLayoutEffect(() => sharedStore.set(currentOrganizationIdAtom, organizationId), [organizationId]);
  useLayoutEffect(() => sharedStore.set(currentWorkspaceSlugAtom, publishedSlug), [publishedSlug]);

  return {
    slug,
    resolvedSlug,
    workspaces,
    workspace: record.data,
    // Another workspace takes the place of a refused one.
    isLoading: isListLoading || record.isLoading || isRefused,
    setSlug,
  };
}
