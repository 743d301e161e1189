import { signOutSettled } from "../../account/signingOut";
import { browserStorage, tabStorage } from "../../platform/browserStorage";
import { autoReloadBlockerAtom } from "../../stores/loss";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { keepsLostWorkspaceAtom, LAST_WORKSPACE_KEY, lostWorkspaceAtom } from "../../stores/workspaceState";
import { toast } from "../../ui/toast";

/** The name of the organisation that the page before this one has left. */
const LEFT_WORKSPACE_KEY = "tessavon-left-workspace";

const leavableWorkspaceAtom = atom((get) => (get(autoReloadBlockerAtom) ? null : get(lostWorkspaceAtom)));

const tell = (name: string, message?: string) =>
  toast.warning(`You're no longer a member of ${name}`, message, {
    group: "lost-workspace",
    autoClose: false,
  });

/**
 * Loads the console anew when the person has lost the organisation in which it works, as after a switch by hand. Returns
 * the function that ends the watch.
 */
export function leaveLostWorkspace(): () => void {
  const left = tabStorage.read(LEFT_WORKSPACE_KEY);
  tabStorage.write(LEFT_WORKSPACE_KEY, null);
  if (left) tell(left);
  sharedStore.set(keepsLostWorkspaceAtom, true);
  const ends = [
    followAtom(lostWorkspaceAtom, (name) => {
      if (name) tell(name, "The app leaves it once your presentation has ended.");
    }),
    followAtom(leavableWorkspaceAtom, (name) => {
      if (!name) return;
      tabStorage.write(LEFT_WORKSPACE_KEY, name);
      // Remembered, it would be taken again by an open page, with another's films in it, once it is listed again.
      browserStorage.write(LAST_WORKSPACE_KEY, null);
      // A sign-out ends the presentation first, and tells the service last.
      void signOutSettled().then(() => window.location.reload());
    }),
  ];
  return () => {
    for (const end of ends) end();
    sharedStore.set(keepsLostWorkspaceAtom, false);
  };
}
