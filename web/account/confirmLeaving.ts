import { userAtom } from "../stores/identityState";
import { isLossAcceptedAtom, lossAtom } from "../stores/loss";
import { sharedStore } from "../stores/sharedStore";
import { askAboutLoss } from "../ui/askAboutLoss";

/** Names the person: on a shared computer, somebody else may be signing them out. */
export function confirmSignOut(): Promise<boolean> {
  const name = sharedStore.get(userAtom)?.name;
  return askAboutLoss(sharedStore.get(lossAtom), name ? `Sign out ${name}?` : "Sign out?", "Sign out");
}

/** The page is loaded anew afterwards, except in the portal, where nothing is presented or uploaded. */
export async function confirmWorkspaceSwitch(): Promise<boolean> {
  const loss = sharedStore.get(lossAtom);
  const isWanted = await askAboutLoss(loss, "Switch workspace?", "Switch");
  if (loss && isWanted) sharedStore.set(isLossAcceptedAtom, true);
  return isWanted;
}
