import type { BufferPreferences } from "../api/usersApi";
import { usersApi } from "../api/usersApi";
import { browserStorage } from "../platform/browserStorage";
import { queryClient } from "../stores/queryClient";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { FILE_BUFFER_MODE_KEY } from "../stores/vocabulary";
import {
  FILE_BUFFER_MODES,
  type FileBufferMode,
  fileBufferModeToServer,
  type ScreenshareBufferMode,
} from "./bufferModes";
import {
  BUFFER_PREFERENCES_QUERY_KEY,
  fileBufferModeAtom,
  localFileBufferModeAtom,
  nextFileBufferModeAtom,
  orgBufferChoiceAtom,
  pageFileBufferModeAtom,
  screenshareBufferModeAtom,
  screenshareBufferModeOverrideAtom,
  userFileBufferModeAtom,
  userScreenshareBufferModeAtom,
} from "./bufferState";

/** When saving fails the choice still holds for this page. */
async function savePreference(change: BufferPreferences): Promise<void> {
  // The cached response is applied again at every change of workspace and would bring the old choice back.
  const known = queryClient.setQueryData<BufferPreferences>(
    BUFFER_PREFERENCES_QUERY_KEY,
    (last) => last && { ...last, ...change },
  );
  try {
    await usersApi.updateBufferPreferences(change);
    // The first response may still be in flight, from before the change.
    if (!known) await queryClient.invalidateQueries({ queryKey: BUFFER_PREFERENCES_QUERY_KEY });
  } catch (error) {
    console.warn("[bufferMode] The choice could not be saved:", error);
  }
}

function setFileBufferMode(mode: FileBufferMode): void {
  if (sharedStore.get(orgBufferChoiceAtom)) {
    sharedStore.set(pageFileBufferModeAtom, mode);
    return;
  }
  sharedStore.set(userFileBufferModeAtom, mode);
  sharedStore.set(localFileBufferModeAtom, mode);
  browserStorage.write(FILE_BUFFER_MODE_KEY, mode);
  void savePreference({ fileBufferMode: fileBufferModeToServer(mode) });
}

/** Unlike a file's, a screenshare's new mode applies at once. */
function setScreenshareBufferMode(mode: ScreenshareBufferMode): void {
  sharedStore.set(screenshareBufferModeOverrideAtom, null);
  sharedStore.set(userScreenshareBufferModeAtom, mode);
  void savePreference({ appWindowBufferMode: mode });
}

export function useFileBufferMode() {
  return {
    mode: useAtomValue(fileBufferModeAtom),
    nextMode: useAtomValue(nextFileBufferModeAtom),
    setMode: setFileBufferMode,
    modes: FILE_BUFFER_MODES,
  };
}

export function useScreenshareBufferMode() {
  return { mode: useAtomValue(screenshareBufferModeAtom), setMode: setScreenshareBufferMode };
}
