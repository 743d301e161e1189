import { useCurrentWorkspace } from "../../../web/account/useCurrentWorkspace";
import {
  checkingDeliveryOptionStates,
  DELIVERY_OPTIONS,
  deliveryOptionStates,
} from "../../../web/policy/deliveryOptions";
import { useApplyWorkspaceSecurityDefaults } from "../../../web/policy/useApplyWorkspaceSecurityDefaults";
import { useFileBufferMode } from "../../../web/policy/useBufferModes";
import { useBufferPreferencesSync } from "../../../web/policy/useBufferPreferencesSync";
import {
  useDrmMode,
  useProtectionEntitlements,
  useProtectionToggles,
} from "../../../web/policy/useProtection";
import { useWebSocket } from "../../../web/realtime/socket";
import { useWorkspaceUpdatedListener } from "../../../web/shell/useWorkspaceUpdatedListener";
import { SecurityPanel } from "../../../web/sources/security/SecurityPanel";
import { SingleSelect } from "../../../web/ui/SingleSelect";
import { ProtectionDialogs } from "./ProtectionDialogs";

/** How the next presentation would be protected, in the workspace chosen here. */
export function ProtectionPage() {
  const { slug, workspaces = [], setSlug } = useCurrentWorkspace();
  useApplyWorkspaceSecurityDefaults();
  useBufferPreferencesSync();
  useWebSocket();
  useWorkspaceUpdatedListener();
  const { isDrmEnforced } = useDrmMode();
  const { drm, forensic, forensicEnforced, synced } = useProtectionToggles();
  const entitlements = useProtectionEntitlements();
  const { nextMode } = useFileBufferMode();
  const states = synced
    ? deliveryOptionStates({ drm, forensic, drmEnforced: isDrmEnforced, forensicEnforced, entitlements })
    : checkingDeliveryOptionStates();

  return (
    <main className="mx-auto flex max-w-lg flex-col items-start gap-5 p-6">
      <h1 className="text-heading">Protection</h1>
      <SingleSelect
        ariaLabel="Workspace"
        value={slug}
        onChange={setSlug}
        options={workspaces.map((entry) => ({ value: entry.slug, label: entry.label }))}
      />
      <SecurityPanel variant="meeting" className="w-full" showNextPresentationNote />
      <ProtectionDialogs />
      <p>Next file: {nextMode}</p>
      <ul aria-label="Ways to present" className="flex w-full flex-col gap-1">
        {DELIVERY_OPTIONS.map((option) => {
          const state = states[option];
          if (state.status === "hidden") return null;
          return (
            <li key={option} className={state.status === "disabled" ? "text-ink-muted" : undefined}>
              {option}
              {state.status === "disabled" && `: ${state.reason}`}
            </li>
          );
        })}
      </ul>
    </main>
  );
}
