import { checkSession } from "../../account/checkSession";
import { combineEnds } from "../../lib/combineEnds";
import { onEachConnection, onRefusal } from "../../realtime/socket";
import { autoReloadBlockerAtom } from "../../stores/loss";
import { atom, sharedStore } from "../../stores/sharedStore";
import { currentUploadAtom, uploadOutageAtom } from "../../stores/uploadQueueState";
import { askToSignIn } from "../../streaming/askToSignIn";
import { dialogRegistryAtom } from "../../ui/dialogs";

/** Signing in loads the page anew, and the question would replace another one that is open. */
const canAskAtom = atom((get) => !get(autoReloadBlockerAtom) && !get(dialogRegistryAtom).confirm);
const canAsk = () => sharedStore.get(canAskAtom);

/** An upload can lose the session while the event channel is still connected. */
const doesUploadNeedSignInAtom = atom((get) => get(uploadOutageAtom) === "session" && get(canAskAtom));
const lastPressAtom = atom((get) => get(currentUploadAtom)?.pressedAt);

/** The service has said so since the last connection. */
export const hasSessionEndedAtom = atom(false);

/**
 * Asks somebody whose session has ended to sign in, before they present to a waiting meeting, and when an upload waits for
 * it. Returns the function that ends the watch.
 */
export function watchSession(): () => void {
  const ending = new AbortController();
  let hasAsked = false;
  // A refused connection is tried again every few seconds: what speaks against the question now only puts it off.
  const check = async () => {
    if (hasAsked) return;
    const user = await checkSession(ending.signal).catch(() => undefined);
    if (user !== null) return;
    sharedStore.set(hasSessionEndedAtom, true);
    if (hasAsked || !canAsk()) return;
    hasAsked = true;
    askToSignIn();
  };
  return combineEnds(
    () => ending.abort(),
    onRefusal(() => void check()),
    onEachConnection(() => {
      hasAsked = false;
      sharedStore.set(hasSessionEndedAtom, false);
    }),
    sharedStore.sub(doesUploadNeedSignInAtom, () => {
      if (sharedStore.get(doesUploadNeedSignInAtom)) void check();
    }),
    sharedStore.sub(lastPressAtom, () => {
      // Its row says "Sign in to go on" then.
      if (sharedStore.get(uploadOutageAtom) !== "session") return;
      hasAsked = false;
      void check();
    }),
  );
}
