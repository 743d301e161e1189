import { tabStorage } from "../../platform/browserStorage";
import { autoReloadBlockerAtom } from "../../stores/loss";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { keepsLostWorkspaceAtom, lostWorkspaceAtom } from "../../stores/workspaceState";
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
      if (name) tell(name, "The app leaves it once your presentation and uploads have ended.");
    }),
    followAtom(leavableWorkspaceAtom, (name) => {
      if (!name) return;
      tabStorage.write(LEFT_WORKSPACE_KEY, name);
      window.location.reload();
    }),
  ];
  return () => {
    for (const end of ends) end();
    sharedStore.set(keepsLostWorkspaceAtom, false);
  };
}
