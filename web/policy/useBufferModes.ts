import type { BufferPreferences } from "../api/usersApi";
import { usersApi } from "../api/usersApi";
import { mayPass, retryWithDelays } from "../lib/retry";
import { currentUserIdAtom } from "../stores/identityState";
import { queryClient } from "../stores/queryClient";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import {
  FILE_BUFFER_MODES,
  FileBufferMode,
  fileBufferModeToServer,
  type ScreenshareBufferMode,
} from "./bufferModes";
import {
  BUFFER_PREFERENCES_QUERY_KEY,
  fileBufferModeAtom,
  nextFileBufferModeAtom,
  orgBufferChoiceAtom,
  pageFileBufferModeAtom,
  screenshareBufferModeAtom,
  screenshareBufferModeOverrideAtom,
  storeFileBufferMode,
  userFileBufferModeAtom,
  userScreenshareBufferModeAtom,
  workspaceFileBufferDefaultAtom,
} from "./bufferState";
import { changeDelivery } from "./changeDelivery";

const SAVE_AGAIN_MS = [2_000, 4_000, 8_000];

/** Another try sends what is chosen by then. If none succeeds, the choice holds for this page only. */
async function savePreference(readChoice: () => BufferPreferences): Promise<void> {
  // The cached response is applied again at every change of workspace and would bring the old choice back.
  const known = queryClient.setQueryData<BufferPreferences>(
    BUFFER_PREFERENCES_QUERY_KEY,
    (last) => last && { ...last, ...readChoice() },
  );
  const userId = sharedStore.get(currentUserIdAtom);
  const save = async () => {
    if (sharedStore.get(currentUserIdAtom) !== userId) throw new Error("Somebody else is signed in");
    return usersApi.updateBufferPreferences(readChoice());
  };
  try {
    await retryWithDelays(save, SAVE_AGAIN_MS, undefined, mayPass);
    // The first response may still be in flight, from before the change.
    if (!known) await queryClient.invalidateQueries({ queryKey: BUFFER_PREFERENCES_QUERY_KEY });
  } catch (error) {
    console.warn("[bufferMode] The choice could not be saved:", error);
  }
}

const setFileBufferMode = (mode: FileBufferMode): void => changeDelivery({ mode }, () => storeFileMode(mode));

/** Ends real-time delivery. In an organisation's workspace its default holds again, if that buffers files. */
function bufferFiles(): void {
  const mode = sharedStore.get(workspaceFileBufferDefaultAtom);
  if (sharedStore.get(orgBufferChoiceAtom) && mode && mode !== FileBufferMode.MANUAL) {
    changeDelivery({ mode }, () => sharedStore.set(pageFileBufferModeAtom, null));
  } else {
    setFileBufferMode(FileBufferMode.S3);
  }
}

function storeFileMode(mode: FileBufferMode): void {
  if (sharedStore.get(orgBufferChoiceAtom)) {
    sharedStore.set(pageFileBufferModeAtom, mode);
    return;
  }
  sharedStore.set(userFileBufferModeAtom, mode);
  storeFileBufferMode(mode);
  void savePreference(() => {
    const chosen = sharedStore.get(userFileBufferModeAtom);
    return chosen ? { fileBufferMode: fileBufferModeToServer(chosen) } : {};
  });
}

/** Unlike a file's, a screenshare's new mode applies at once. */
function setScreenshareBufferMode(mode: ScreenshareBufferMode): void {
  sharedStore.set(screenshareBufferModeOverrideAtom, null);
  sharedStore.set(userScreenshareBufferModeAtom, mode);
  void savePreference(() => ({
    appWindowBufferMode: sharedStore.get(userScreenshareBufferModeAtom) ?? undefined,
  }));
}

export function useFileBufferMode() {
  return {
    mode: useAtomValue(fileBufferModeAtom),
    nextMode: useAtomValue(nextFileBufferModeAtom),
    setMode: setFileBufferMode,
    bufferFiles,
    modes: FILE_BUFFER_MODES,
  };
}

export function useScreenshareBufferMode() {
  return { mode: useAtomValue(screenshareBufferModeAtom), setMode: setScreenshareBufferMode };
}
