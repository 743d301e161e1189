import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { WorkspaceSwitcher } from "../../account/WorkspaceSwitcher";
import { MixpanelEvent } from "../../analytics/events";
import { useAtomValue } from "../../stores/sharedStore";
import { presentingWorkspaceAtom } from "../../stores/workspaceState";
import { DesktopTitleBar } from "../../ui/DesktopTitleBar";
import { MeetingConnectionStatus } from "./MeetingConnectionStatus";
import { UserMenu } from "./UserMenu";

interface DesktopHeaderProps {
  collapsed: boolean;
  onLogout: () => void;
}

export function DesktopHeader({ collapsed, onLogout }: DesktopHeaderProps) {
  const { slug } = useCurrentWorkspace();
  const isChosen = useAtomValue(presentingWorkspaceAtom).workspaceSlug !== null;
  return (
    <DesktopTitleBar>
      <MeetingConnectionStatus collapsed={collapsed} />
      <WorkspaceSwitcher
        currentSlug={slug}
        isChosen={isChosen}
        event={MixpanelEvent.DesktopSwitchWorkspace}
        // Nothing of one workspace may reach the next.
        onSwitch={(entry) => entry.slug !== slug && window.location.reload()}
        isShownAlone
        isCompact={collapsed}
        className="-mx-2 h-7 w-auto max-w-40 gap-1.5 border-transparent bg-transparent px-2 disabled:border-transparent disabled:text-ink-muted text-body-sm font-medium"
      />
      <UserMenu onLogout={onLogout} />
    </DesktopTitleBar>
  );
}
