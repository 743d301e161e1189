import { combineEnds } from "../lib/combineEnds";
import { browserStorage, tabStorage } from "../platform/browserStorage";
import { currentUserIdAtom } from "../stores/identityState";
import { autoReloadBlockerAtom } from "../stores/loss";
import { atom, followAtom, sharedStore } from "../stores/sharedStore";
import { keepsLostWorkspaceAtom, LAST_WORKSPACE_KEY, lostWorkspaceAtom } from "../stores/workspaceState";
import { toast } from "../ui/toast";
import { abandonWork } from "./confirmLeaving";
import { signOutSettled } from "./signingOut";

/** Holds the name of the organisation that the page before this one has left. The next person here isn't told. */
const leftWorkspaceKey = () => `tessavon-left-workspace:${sharedStore.get(currentUserIdAtom)}`;

/** Uploads don't hold the page back: the service takes nothing more for this organisation. */
const leavableWorkspaceAtom = atom((get) =>
  get(autoReloadBlockerAtom)?.isPresenting ? null : get(lostWorkspaceAtom),
);

const tell = (name: string, message?: string) =>
  toast.warning(`You're no longer a member of ${name}`, message, {
    group: "lost-workspace",
    autoClose: false,
  });

/**
 * For a page that can present. Once its person has lost the organisation in which it works, it gives up the unfinished
 * uploads and is loaded anew, as after a switch by hand. Returns the function that ends the watch.
 */
export function leaveLostWorkspace(): () => void {
  const left = tabStorage.read(leftWorkspaceKey());
  tabStorage.write(leftWorkspaceKey(), null);
  if (left) tell(left);
  sharedStore.set(keepsLostWorkspaceAtom, true);
  return combineEnds(
    followAtom(lostWorkspaceAtom, (name) => {
      if (name) tell(name, "Quorvane leaves it once your presentation has ended.");
    }),
    followAtom(leavableWorkspaceAtom, (name) => {
      if (!name) return;
      tabStorage.write(leftWorkspaceKey(), name);
      // Remembered, it would be taken again by an open page, with another's films in it, once it is listed again.
      for (const storage of [tabStorage, browserStorage]) storage.write(LAST_WORKSPACE_KEY, null);
      abandonWork();
      // A sign-out ends the presentation first, and tells the service last.
      void signOutSettled().then(() => window.location.reload());
    }),
    () => sharedStore.set(keepsLostWorkspaceAtom, false),
  );
}
