import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { checkSession } from "../account/checkSession";
import { useCurrentWorkspace } from "../account/useCurrentWorkspace";
import { useEffectiveFeatureDefaults } from "../account/workspaceQueries";
import { isOrgWorkspace } from "../account/workspaceSelection";
import { usersApi } from "../api/usersApi";
import { queryClient } from "../stores/queryClient";
import { sharedStore } from "../stores/sharedStore";
import {
  fileBufferModeFromServer,
  fileBufferModeToServer,
  normalizeScreenshareBufferMode,
} from "./bufferModes";
import {
  areBufferModesKnownAtom,
  BUFFER_PREFERENCES_QUERY_KEY,
  bufferEntitlementsAtom,
  forensicScreenshareCapableAtom,
  orgBufferChoiceAtom,
  pageFileBufferModeAtom,
  readStoredFileBufferMode,
  screenshareDrmCapableAtom,
  userFileBufferModeAtom,
  userScreenshareBufferModeAtom,
  workspaceFileBufferDefaultAtom,
  workspaceScreenshareBufferDefaultAtom,
} from "./bufferState";
import { canForensicScreenshare, protectionAvailability, securityCapabilities } from "./securityChoice";

/** The person whose browser choice this page has already given to the service. */
let migratedUserId: string | null = null;

async function saveBrowserChoice(userId: string): Promise<void> {
  if (migratedUserId === userId) return;
  const mode = readStoredFileBufferMode();
  if (!mode) return;
  migratedUserId = userId;
  sharedStore.set(userFileBufferModeAtom, mode);
  try {
    await usersApi.updateBufferPreferences({ fileBufferMode: fileBufferModeToServer(mode) });
    await queryClient.invalidateQueries({ queryKey: BUFFER_PREFERENCES_QUERY_KEY });
  } catch {
    if (migratedUserId === userId) migratedUserId = null;
  }
}

/** Keeps the delivery modes in step with the workspace and the person's saved choices while mounted. */
export function useBufferPreferencesSync(): void {
  const { workspace, isLoading, slug, resolvedSlug } = useCurrentWorkspace();
  const isLoaded = !isLoading && workspace !== undefined;
  const isOrg = isLoaded && isOrgWorkspace(workspace);
  const { data: defaults, isPending: isAwaitingDefaults } = useEffectiveFeatureDefaults(
    resolvedSlug,
    resolvedSlug !== null,
  );
  const { data: user } = useQuery({
    queryKey: ["getMe"],
    queryFn: ({ signal }) => checkSession(signal),
    enabled: isLoaded,
  });
  const { data: preferences, isPending: isAwaitingPreferences } = useQuery({
    queryKey: BUFFER_PREFERENCES_QUERY_KEY,
    queryFn: usersApi.getBufferPreferences,
    enabled: isLoaded,
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: a choice for this page ends with the workspace.
  useEffect(() => {
    sharedStore.set(orgBufferChoiceAtom, isOrg);
    sharedStore.set(pageFileBufferModeAtom, null);
  }, [isOrg, slug]);

  useEffect(() => {
    const availability = protectionAvailability(isLoaded);
    sharedStore.set(bufferEntitlementsAtom, isLoaded ? { s3Dam: true, mediaPackage: true } : null);
    sharedStore.set(screenshareDrmCapableAtom, securityCapabilities(availability).screenDrm);
    sharedStore.set(forensicScreenshareCapableAtom, canForensicScreenshare(availability));
    const known = isLoaded ? defaults : undefined;
    sharedStore.set(workspaceFileBufferDefaultAtom, fileBufferModeFromServer(known?.fileBufferDefault));
    sharedStore.set(
      workspaceScreenshareBufferDefaultAtom,
      normalizeScreenshareBufferMode(known?.screenshareBufferDefault),
    );
  }, [isLoaded, defaults]);

  const userId = user?.id;
  useEffect(() => {
    if (!isLoaded || !preferences) return;
    const fileMode = fileBufferModeFromServer(preferences.fileBufferMode);
    sharedStore.set(userFileBufferModeAtom, fileMode);
    sharedStore.set(
      userScreenshareBufferModeAtom,
      normalizeScreenshareBufferMode(preferences.appWindowBufferMode),
    );
    if (userId && fileMode === null) void saveBrowserChoice(userId);
  }, [isLoaded, preferences, userId]);

  // Without the workspace's record nobody asks for the user's modes.
  const isAwaiting = isLoaded ? isAwaitingDefaults || isAwaitingPreferences : isLoading;
  useEffect(() => {
    if (!isAwaiting) sharedStore.set(areBufferModesKnownAtom, true);
  }, [isAwaiting]);
}
