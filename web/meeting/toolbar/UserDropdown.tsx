import { LayoutDashboard, LifeBuoy, Link, LogIn, LogOut, Settings, User } from "lucide-react";
import { useState } from "react";
import { useSupportChat } from "../../account/useSupportChat";
import { useWorkspaces } from "../../account/workspaceQueries";
import { canPublishAnywhere } from "../../account/workspaceSelection";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { openAppPath } from "../../platform/openExternally";
import { detectPlatform, isHandheld } from "../../platform/platform";
import { Avatar } from "../../ui/Avatar";
import { Badge } from "../../ui/Badge";
import { copyText } from "../../ui/clipboard";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../ui/DropdownMenu";
import { toast } from "../../ui/toast";
import { showMeetingLinkCopied } from "../../ui/useCopyMeetingLink";
import { clickOnTouchEnd } from "../../ui/useTapHandlers";
import { useGuestSignIn } from "../session/useGuestSignIn";
import { usePresenterPanelAccess } from "../session/usePresenterPanelAccess";
import { ToolbarButton } from "./ToolbarButton";
import { WorkspaceSwitcher } from "./WorkspaceSwitcher";

const loadSettings = () => import("./MeetingSettingsDialog");

interface UserDropdownProps {
  meetingId: string;
  userName: string;
  userEmail: string | undefined;
  isGuest: boolean;
  /** As CSS has it. */
  userColor: string;
  isAdmin: boolean;
  onLogout: () => void;
  onOpenChange: (isOpen: boolean) => void;
}

const ICON = { size: 16, className: "text-ink-muted" };

/** The URL for a browser, whatever this page runs in. */
export async function copyMeetingLink(meetingId: string): Promise<void> {
  const link = `${window.location.origin}/web/meeting/${encodeURIComponent(meetingId)}`;
  if (!(await copyText(link)))
    return toast.error("Failed to copy to clipboard", `Copy the link yourself: ${link}`);
  showMeetingLinkCopied();
  mixpanelService.track(MixpanelEvent.MeetingRoomCopyMeetingLink);
}

export function UserDropdown({
  meetingId,
  userName,
  userEmail,
  isGuest,
  userColor,
  isAdmin,
  onLogout,
  onOpenChange,
}: UserDropdownProps) {
  const { canShowPanel: canPresent } = usePresenterPanelAccess();
  const { data: workspaces } = useWorkspaces(canPresent);
  const signIn = useGuestSignIn();
  const { hasSupport, showSupport } = useSupportChat();
  const [settings, setSettings] = useState<Awaited<ReturnType<typeof loadSettings>> | null>(null);

  const changeOpen = (isOpen: boolean) => {
    mixpanelService.track(
      isOpen ? MixpanelEvent.MeetingRoomOpenUserDropdown : MixpanelEvent.MeetingRoomCloseUserDropdown,
    );
    onOpenChange(isOpen);
  };
  const openSettings = () => {
    mixpanelService.track(MixpanelEvent.MeetingRoomOpenSettingsModal);
    loadSettings().then(setSettings, () =>
      toast.error("The settings couldn't be opened", "Check your connection and try again."),
    );
  };

  return (
    <>
      <DropdownMenu modal={false} onOpenChange={changeOpen}>
        <DropdownMenuTrigger asChild>
          <ToolbarButton aria-label="Account">
            <Avatar name={userName} color={userColor} size={24}>
              {isGuest ? <User size={16} /> : undefined}
            </Avatar>
          </ToolbarButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent side="top" align="end" collisionPadding={16} className="w-[200px]">
          <DropdownMenuLabel className="leading-4">
            <span className="flex items-center gap-1.5 text-body-md font-medium text-ink">
              <span translate="no" className="truncate">
                {userName}
              </span>
              {isGuest && <Badge variant="secondary">guest</Badge>}
            </span>
            {!isGuest && userEmail && (
              <span translate="no" className="block truncate">
                {userEmail}
              </span>
            )}
          </DropdownMenuLabel>
          <DropdownMenuSeparator />
          {!isGuest && canPublishAnywhere(workspaces) && (
            <>
              <WorkspaceSwitcher />
              <DropdownMenuSeparator />
            </>
          )}
          {isAdmin && (
            <DropdownMenuItem onSelect={() => void openAppPath("/home", detectPlatform())}>
              <LayoutDashboard {...ICON} />
              Dashboard
            </DropdownMenuItem>
          )}
          {!isGuest && (
            <DropdownMenuItem onSelect={openSettings}>
              <Settings {...ICON} />
              Settings
            </DropdownMenuItem>
          )}
          <DropdownMenuItem onSelect={() => void copyMeetingLink(meetingId)}>
            <Link {...ICON} />
            Copy meeting link
          </DropdownMenuItem>
          {hasSupport && (
            <DropdownMenuItem onSelect={showSupport} onTouchEnd={clickOnTouchEnd}>
              <LifeBuoy {...ICON} />
              Contact support
            </DropdownMenuItem>
          )}
          {!isHandheld() &&
            (isGuest ? (
              <DropdownMenuItem onSelect={() => void signIn()} onTouchEnd={clickOnTouchEnd}>
                <LogIn {...ICON} />
                Sign in
              </DropdownMenuItem>
            ) : (
              <DropdownMenuItem onSelect={onLogout} onTouchEnd={clickOnTouchEnd}>
                <LogOut {...ICON} />
                Sign out
              </DropdownMenuItem>
            ))}
        </DropdownMenuContent>
      </DropdownMenu>
      {settings && (
        <settings.MeetingSettingsDialog
          open
          onOpenChange={(isOpen) => isOpen || setSettings(null)}
          canPresent={canPresent}
        />
      )}
    </>
  );
}
