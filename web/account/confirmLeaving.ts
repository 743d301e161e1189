import { userAtom } from "../stores/identityState";
import { isLossAcceptedAtom, lossAtom } from "../stores/loss";
import { sharedStore } from "../stores/sharedStore";
import { abandonUploadsAtom, uploadQueueAtom } from "../stores/uploadQueueState";
import { askAboutLoss } from "../ui/askAboutLoss";

/** Names the person: on a shared computer, somebody else may be signing them out. */
export function confirmSignOut(): Promise<boolean> {
  const name = sharedStore.get(userAtom)?.name;
  return askAboutLoss(sharedStore.get(lossAtom), name ? `Sign out ${name}?` : "Sign out?", "Sign out");
}

/** The page is loaded anew afterwards, except in the portal, where nothing is presented or uploaded. */
export async function confirmWorkspaceSwitch(): Promise<boolean> {
  const isWanted = await askAboutLoss(sharedStore.get(lossAtom), "Switch workspace?", "Switch");
  if (isWanted) abandonWork();
  return isWanted;
}

/** For a page that leaves its workspace: nothing of one may reach the next. */
export function abandonWork(): void {
  if (sharedStore.get(lossAtom)) sharedStore.set(isLossAcceptedAtom, true);
  // The service takes this only in the name of the workspace that is left. A film that is still sent would be listed again.
  void sharedStore.get(abandonUploadsAtom).run?.();
  sharedStore.set(uploadQueueAtom, []);
}
