import { checkSession } from "../../account/checkSession";
import { followSocket, onEachConnection } from "../../realtime/socket";
import { autoReloadBlockerAtom } from "../../stores/loss";
import { sharedStore } from "../../stores/sharedStore";
import { askToSignIn } from "../../streaming/askToSignIn";
import { dialogRegistryAtom } from "../../ui/dialogs";

/** Signing in loads the page anew, and the question would replace another one that is open. */
const canAsk = () => !sharedStore.get(autoReloadBlockerAtom) && !sharedStore.get(dialogRegistryAtom).confirm;

/**
 * Asks somebody whose session has ended to sign in, before they present to a waiting meeting. Returns the function that
 * ends the watch.
 */
export function watchSession(): () => void {
  const ending = new AbortController();
  let hasAsked = false;
  // A refused connection is tried again every few seconds: what speaks against the question now only puts it off.
  const check = async () => {
    if (hasAsked || !canAsk()) return;
    const user = await checkSession(ending.signal).catch(() => undefined);
    if (user !== null || hasAsked || !canAsk()) return;
    hasAsked = true;
    askToSignIn();
  };
  const ends = [
    followSocket((socket) => {
      const onRefused = () => {
        if (!socket.active) void check();
      };
      socket.on("connect_error", onRefused);
      return () => void socket.off("connect_error", onRefused);
    }),
    onEachConnection(() => {
      hasAsked = false;
    }),
  ];
  return () => {
    ending.abort();
    for (const end of ends) end();
  };
}
