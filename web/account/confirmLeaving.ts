import { userAtom } from "../stores/identityState";
import { isLossAcceptedAtom, lossAtom } from "../stores/loss";
import { sharedStore } from "../stores/sharedStore";
import { askAboutLoss } from "../ui/askAboutLoss";

/** Names the person: on a shared computer, somebody else may be signing them out. */
export function confirmSignOut(): Promise<boolean> {
  const name = sharedStore.get(userAtom)?.name;
  return askAboutLoss(sharedStore.get(lossAtom), name ? `Sign out ${name}?` : "Sign out?", "Sign out");
}

/** The page is loaded anew afterwards. */
export async function confirmWorkspaceSwitch(): Promise<boolean> {
  const isWanted = await askAboutLoss(sharedStore.get(lossAtom), "Switch workspace?", "Switch");
  if (isWanted) sharedStore.set(isLossAcceptedAtom, true);
  return isWanted;
}
