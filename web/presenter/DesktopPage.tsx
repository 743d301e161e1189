import { MixpanelEvent } from "../analytics/events";
import { useApplyWorkspaceSecurityDefaults } from "../policy/useApplyWorkspaceSecurityDefaults";
import { useBufferPreferencesSync } from "../policy/useBufferPreferencesSync";
import { useWebSocket } from "../realtime/socket";
import { SignOutButton } from "../session/SignOutButton";
import { useCurrentWorkspace } from "../session/useCurrentWorkspace";
import { WorkspaceSwitcher } from "../session/WorkspaceSwitcher";
import { currentIdentityAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";
import { DesktopTitleBar } from "../ui/DesktopTitleBar";
import { ThemeMenu } from "../ui/ThemeMenu";
import { useClosingCleanup } from "./useClosingCleanup";

export default function DesktopPage() {
  const identity = useAtomValue(currentIdentityAtom);
  const { slug } = useCurrentWorkspace();
  useBufferPreferencesSync();
  useApplyWorkspaceSecurityDefaults();
  useWebSocket();
  useClosingCleanup();
  return (
    <div className="flex min-h-screen flex-col">
      <DesktopTitleBar title="Quorvane">
        <WorkspaceSwitcher
          currentSlug={slug}
          event={MixpanelEvent.DesktopSwitchWorkspace}
          onSwitch={() => window.location.reload()}
        />
        <SignOutButton />
        <ThemeMenu />
      </DesktopTitleBar>
      <main className="grid flex-1 place-items-center p-6 text-center">
        <div>
          <h2 className="text-h3">Nothing selected</h2>
          {identity && <p className="mt-1 text-ink-muted">Signed in as {identity.email ?? identity.name}</p>}
        </div>
      </main>
    </div>
  );
}
