import { History, LayoutDashboard, LifeBuoy, LogOut, RefreshCw, ScrollText, Settings } from "lucide-react";
import { useEffect, useState } from "react";
import { CHECK_FAILED_NOTICE } from "../../../src/shared/desktopUpdates";
import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { useSupportChat } from "../../account/useSupportChat";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { openAppPath } from "../../platform/openExternally";
import { getOperatingSystem, Platform } from "../../platform/platform";
import { PresenterSettingsDialog } from "../../settings/PresenterSettingsDialog";
import { userAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";
import { Avatar } from "../../ui/Avatar";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../ui/DropdownMenu";
import { Spinner } from "../../ui/Spinner";
import { toast } from "../../ui/toast";
import { useUpdateState } from "../../updates/dialogs/updateState";

/** The update dialogs show the result. */
function checkForUpdates(): void {
  getDesktopBridge()
    ?.checkForUpdates()
    .catch(() => toast.error(CHECK_FAILED_NOTICE.title, CHECK_FAILED_NOTICE.message));
}

export function UserMenu({ onLogout }: { onLogout?: () => void }) {
  const user = useAtomValue(userAtom);
  const { workspace } = useCurrentWorkspace();
  const { showRollbackDialog } = useUpdateState();
  const [isInSettings, setInSettings] = useState(false);
  const { hasSupport, showSupport, setUserInfo, isLoading: isSupportLoading } = useSupportChat();
  useEffect(() => setUserInfo(user?.name, user?.email), [setUserInfo, user]);

  function openSettings() {
    mixpanelService.track(MixpanelEvent.DesktopOpenSettingsModal);
    setInSettings(true);
  }

  return (
    <>
      <DropdownMenu
        onOpenChange={(isOpen) =>
          mixpanelService.track(
            isOpen ? MixpanelEvent.DesktopOpenUserDropdown : MixpanelEvent.DesktopCloseUserDropdown,
          )
        }
      >
        <DropdownMenuTrigger
          aria-label="Account"
          className="flex min-w-0 items-center gap-2 rounded-full text-body-sm"
        >
          <Avatar name={user?.name} colorKey={user?.id} size={28}>
            {isSupportLoading ? <Spinner size={16} /> : user?.name ? undefined : ""}
          </Avatar>
          {/* On a shared computer somebody else may still be signed in: what is presented goes to their meeting. */}
          <span translate="no" className="max-w-28 min-w-0 truncate">
            {user?.name}
          </span>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" sideOffset={8} className="z-menu w-56">
          <DropdownMenuLabel translate="no" className="leading-4">
            <span className="block truncate text-body-md font-medium text-ink">{user?.name || "User"}</span>
            {user?.email && <span className="block truncate">{user.email}</span>}
          </DropdownMenuLabel>
          <DropdownMenuSeparator />
          <DropdownMenuItem onSelect={() => void openAppPath("/home", Platform.DESKTOP)}>
            <LayoutDashboard size={16} className="text-ink-muted" />
            Dashboard
          </DropdownMenuItem>
          <DropdownMenuItem onSelect={openSettings}>
            <Settings size={16} className="text-ink-muted" />
            Settings
          </DropdownMenuItem>
          {hasSupport && (
            <DropdownMenuItem onSelect={showSupport}>
              <LifeBuoy size={16} className="text-ink-muted" />
              Contact support
            </DropdownMenuItem>
          )}
          <DropdownMenuItem onSelect={checkForUpdates}>
            <RefreshCw size={16} className="text-ink-muted" />
            Check for updates
          </DropdownMenuItem>
          {/* On macOS the rollback is in the application's menu, which Windows doesn't show. */}
          {getOperatingSystem() === "Windows" && (
            <>
              <DropdownMenuItem onSelect={showRollbackDialog}>
                <History size={16} className="text-ink-muted" />
                Rollback to Previous Version...
              </DropdownMenuItem>
              <DropdownMenuItem onSelect={() => getDesktopBridge()?.showLog?.()}>
                <ScrollText size={16} className="text-ink-muted" />
                Show log
              </DropdownMenuItem>
            </>
          )}
          {onLogout && (
            <DropdownMenuItem onSelect={onLogout}>
              <LogOut size={16} className="text-ink-muted" />
              Sign out
            </DropdownMenuItem>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      <PresenterSettingsDialog
        open={isInSettings}
        onOpenChange={setInSettings}
        bufferOptions={workspace ? ["s3", "mediapackage"] : []}
        appWindowBufferOptions={workspace ? ["buffer", "never"] : []}
        drmBufferedScreenshare={workspace !== undefined}
        forensicScreenshare={workspace !== undefined}
        hideBufferSettings={workspace?.type !== "personal"}
        onBufferModeSave={(bufferMode) =>
          mixpanelService.track(MixpanelEvent.DesktopChangeBufferMode, { bufferMode })
        }
        showGaRoute
        onThemeSave={(theme) => mixpanelService.track(MixpanelEvent.DesktopChangeTheme, { theme })}
        onDismiss={() => mixpanelService.track(MixpanelEvent.DesktopCloseSettingsModal)}
      />
    </>
  );
}
