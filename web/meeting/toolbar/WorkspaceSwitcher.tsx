import { Check, ChevronDown, ChevronUp } from "lucide-react";
import { useState } from "react";
import { confirmWorkspaceSwitch } from "../../account/confirmLeaving";
import { isChoiceMissing, switcherEntries, workspaceLabel } from "../../account/switcherEntries";
import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { WorkspaceSwitchBlockedTooltip } from "../../account/WorkspaceSwitchBlockedTooltip";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import type { WorkspaceListEntry } from "../../api/workspacesApi";
import { userAtom } from "../../stores/identityState";
import { ownStreamLiveAtom } from "../../stores/meetingRoomState";
import { isPresentingAtom } from "../../stores/presentation";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { presentingWorkspaceAtom, workspaceSwitchingAtom } from "../../stores/workspaceState";
import { DropdownMenuItem, DropdownMenuLabel } from "../../ui/DropdownMenu";

/** Menu items: the current workspace, and under it the others once that is pressed. */
export function WorkspaceSwitcher() {
  const { slug, workspaces, setSlug } = useCurrentWorkspace();
  const userName = useAtomValue(userAtom)?.name;
  const isPresenting = useAtomValue(isPresentingAtom);
  const isLive = useAtomValue(ownStreamLiveAtom);
  const [isOpen, setOpen] = useState(false);
  const entries = switcherEntries(workspaces);
  // Founders can still be live from their personal workspace, which they can't choose any more.
  const current = workspaces?.find((entry) => entry.slug === slug);
  const isUnchosen = isChoiceMissing(entries, useAtomValue(presentingWorkspaceAtom).workspaceSlug);
  const label = current ? workspaceLabel(current, userName) : slug;

  const choose = async (entry: WorkspaceListEntry) => {
    if (entry.slug === slug) {
      // It may have been in effect without a choice.
      setSlug(slug);
      return setOpen(false);
    }
    if (!(await confirmWorkspaceSwitch())) return;
    mixpanelService.track(MixpanelEvent.MeetingRoomSwitchWorkspace, {
      fromSlug: slug,
      toSlug: entry.slug,
      toType: entry.type,
    });
    setSlug(entry.slug);
    sharedStore.set(workspaceSwitchingAtom, true);
    // Two frames later the overlay that explains the reload has been painted.
    requestAnimationFrame(() => requestAnimationFrame(() => window.location.reload()));
  };

  const isBlocked = isPresenting || isLive;
  return (
    <>
      <DropdownMenuLabel className="pb-0">Workspace</DropdownMenuLabel>
      {isBlocked ? (
        <WorkspaceSwitchBlockedTooltip wrapperClassName="block">
          <DropdownMenuItem disabled>{label}</DropdownMenuItem>
        </WorkspaceSwitchBlockedTooltip>
      ) : (
        <DropdownMenuItem
          aria-expanded={isOpen}
          onSelect={(event) => {
            event.preventDefault();
            setOpen(!isOpen);
          }}
        >
          <span className="min-w-0 flex-1 truncate">{isUnchosen ? "Choose a workspace" : label}</span>
          {isOpen ? <ChevronUp size={16} /> : <ChevronDown size={16} />}
        </DropdownMenuItem>
      )}
      {isOpen &&
        !isBlocked &&
        entries.map((entry) => (
          <DropdownMenuItem
            key={entry.slug}
            aria-current={(!isUnchosen && entry.slug === slug) || undefined}
            className="pl-4"
            onSelect={(event) => {
              event.preventDefault();
              void choose(entry);
            }}
          >
            <span className="min-w-0 flex-1 truncate">{workspaceLabel(entry, userName)}</span>
            {!isUnchosen && entry.slug === slug && <Check size={16} className="text-ink-muted" />}
          </DropdownMenuItem>
        ))}
    </>
  );
}
