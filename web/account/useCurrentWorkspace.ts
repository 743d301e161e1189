import { useCallback, useEffect, useLayoutEffect } from "react";
import { isForbiddenOrNotFound } from "../api/errors";
import type { WorkspaceListEntry } from "../api/workspacesApi";
import { browserStorage } from "../platform/browserStorage";
import { currentUserIdAtom, userAtom } from "../stores/identityState";
import { isSameWorkspaceAtom } from "../stores/renamedWorkspaces";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import {
  currentOrganizationIdAtom,
  currentWorkspaceSlugAtom,
  isWorkspaceUnchosenAtom,
  keepsLostWorkspaceAtom,
  LAST_WORKSPACE_KEY,
  lostWorkspaceAtom,
  PERSONAL_WORKSPACE_SLUG,
  readUserWorkspace,
  storedWorkspaceSlugAtom,
  storeUserWorkspace,
} from "../stores/workspaceState";
import { useWorkspace, useWorkspaces } from "./workspaceQueries";
import { ownActiveOrganization, publishableWorkspaces, resolveWorkspaceSlug } from "./workspaceSelection";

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

/** At least one mounted component must use this for the page's requests to follow the choice. */
export function useCurrentWorkspace(enabled = true) {
  const { slug: stored, setSlug } = useWorkspaceSlug();
  const { data: workspaces, isLoading: isListLoading, refetch: readListAnew } = useWorkspaces(enabled);
  const listedSlugOf = useListedSlug(workspaces);
  const userId = useAtomValue(userAtom)?.id;
  const isSomebodyHere = useAtomValue(currentUserIdAtom) !== null;

  const last = listedSlugOf(userId ? readUserWorkspace(userId) : null);
  // A workspace that nobody has chosen holds for the page, also when another one turns up: nothing of one workspace may
  // reach the next. Whoever presents from there is asked.
  const current = useAtomValue(currentWorkspaceSlugAtom);
  // Its choice no longer counts once the person has founded an organisation.
  const isOutgrown =
    current === PERSONAL_WORKSPACE_SLUG &&
    stored === current &&
    Boolean(ownActiveOrganization(workspaces ?? []));
  const isListed = (one: string | null) =>
    !workspaces?.length || workspaces.some((entry) => entry.slug === one);
  // A link can name a workspace that isn't the user's, and a membership can have ended: then nothing is chosen, also once
  // that workspace is listed.
  const hasEnded = (one: string | null) => one !== null && one !== PERSONAL_WORKSPACE_SLUG && !isListed(one);
  const choice = listedSlugOf(stored);
  const isOver = isOutgrown || hasEnded(choice);
  const remembered = isOver ? null : choice;
  useEffect(() => {
    if (!isOver) return;
    sharedStore.set(storedWorkspaceSlugAtom, null);
    browserStorage.write(LAST_WORKSPACE_KEY, null);
  }, [isOver]);
  const hasOrganization = useAtomValue(currentOrganizationIdAtom) !== null;
  const isKept = useAtomValue(keepsLostWorkspaceAtom) && hasOrganization && current !== null;
  const held = listedSlugOf(current);
  const isHeld =
    remembered === null && (held === PERSONAL_WORKSPACE_SLUG || (held !== null && isListed(held)));
  const isLost = isKept && !isListed(held) && !isListed(remembered);
  const slug = (isHeld && held) || (isLost && current) || resolveWorkspaceSlug(remembered, workspaces, last);
  const isUnchosen =
    slug !== remembered &&
    !isLost &&
    (slug === PERSONAL_WORKSPACE_SLUG || publishableWorkspaces(workspaces ?? []).length > 1);

  useEffect(() => {
    if (remembered !== null && remembered !== stored) setSlug(remembered);
  }, [remembered, stored, setSlug]);

  useEffect(() => {
    // Only a choice is written down, and none that has ended.
    if (remembered === null && userId && workspaces?.length && slug === last && !isHeld && !isLost)
      setSlug(slug);
  }, [remembered, userId, workspaces, slug, last, isHeld, isLost, setSlug]);

  const isLastOver = hasEnded(last);
  useEffect(() => {
    if (userId && workspaces && (remembered !== null || isLastOver)) storeUserWorkspace(userId, remembered);
  }, [userId, remembered, workspaces, isLastOver]);

  const record = useWorkspace(slug, enabled && workspaces !== undefined);

  const isRefused = slug !== PERSONAL_WORKSPACE_SLUG && isForbiddenOrNotFound(record.error);
  // An empty list alone doesn't say so.
  const isGone = isLost || (isKept && workspaces?.length === 0 && isRefused);
  useEffect(() => {
    if (!isRefused || isGone) return;
    // The list may be older than the refusal, and so may a request for it that is under way. What this page holds must not
    // reach the personal workspace.
    if (isKept) return void readListAnew();
    // For this page only: the refusal may be over soon.
    sharedStore.set(storedWorkspaceSlugAtom, null);
    sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  }, [isRefused, isGone, isKept, readListAnew]);

  // A page that is still shown during a sign-out must not write the former user's workspace back.
  const organizationId = (isSomebodyHere && record.data?.organization?.id) || null;
  const resolvedSlug = workspaces ? slug : null;
  const publishedSlug = isSomebodyHere ? resolvedSlug : null;
  // Ahead of the effects that send requests: one for the next workspace must not name the former organisation.
  useLayoutEffect(() => sharedStore.set(currentOrganizationIdAtom, organizationId), [organizationId]);
  useLayoutEffect(() => sharedStore.set(currentWorkspaceSlugAtom, publishedSlug), [publishedSlug]);
  useLayoutEffect(() => sharedStore.set(isWorkspaceUnchosenAtom, isUnchosen), [isUnchosen]);
  const lostName = isGone ? (record.data?.organization?.name ?? slug) : null;
  useLayoutEffect(() => sharedStore.set(lostWorkspaceAtom, lostName), [lostName]);

  return {
    slug,
    resolvedSlug,
    workspaces,
    workspace: record.data,
    // Another workspace takes the place of a refused one.
    isLoading: isListLoading || record.isLoading || (isRefused && !isKept),
    setSlug,
  };
}
