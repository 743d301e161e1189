import { damApi, type PresentCheckResult } from "../../api/damApi";
import { securityFlagsForDam } from "../../policy/deliveryOptions";
import { drmActiveAtom } from "../../policy/securityState";
import { sharedStore } from "../../stores/sharedStore";
import { presentingWorkspaceAtom } from "../../stores/workspaceState";
import { getStreamBlockMessage, PRESENTATION_SWITCH_CODES } from "../../ui/streamBlockMessage";
import { toast } from "../../ui/toast";
import type { DamReference } from "../rows/readyItem";

const PRESENT_CHECK_UNAVAILABLE = "present_check_unavailable";

const PRESENT_REFUSAL_CODES: ReadonlySet<string> = new Set([
  "org_pending_setup",
  "not_org_member",
  "org_selection_required",
  ...PRESENTATION_SWITCH_CODES,
]);

function showPresentRefusal({ code = "", reason, message }: PresentCheckResult): void {
  const { title, body } = PRESENT_REFUSAL_CODES.has(code)
    ? getStreamBlockMessage(code, { reason })
    : {
        title: "This file can't be presented",
        body: message || "It was refused before anything was stopped. Try another file.",
      };
  toast.warning(title, body);
}

/** For a list that ends a presentation itself. @public */
export const usePresentCheck = () => presentCheck;

/**
 * Asks the service whether a file may be presented, before a running presentation is ended for it. Shows a
 * refusal and returns false. A check that fails blocks nothing: the service decides again at the seat.
 */
export async function presentCheck({ damType, assetId }: DamReference): Promise<boolean> {
  const result = await damApi
    .presentCheck({
      damType,
      assetId,
      ...securityFlagsForDam(damType, sharedStore.get(drmActiveAtom)),
      ...sharedStore.get(presentingWorkspaceAtom),
    })
    .catch(
      (error: unknown) => void console.warn("[usePresentCheck] present check failed; proceeding:", error),
    );
  if (result?.allowed !== false) return true;
  if (result.code === PRESENT_CHECK_UNAVAILABLE) {
    console.warn("[usePresentCheck] present check unavailable; proceeding");
    return true;
  }
  showPresentRefusal(result);
  return false;
}
