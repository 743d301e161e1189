import { ChevronsUpDown } from "lucide-react";
import { useNavigate } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import type { WorkspaceListEntry } from "../api/workspacesApi";
import { userAtom } from "../stores/identityState";
import { isPresentingAtom } from "../stores/presentation";
import { useAtomValue } from "../stores/sharedStore";
import { mergeClassNames } from "../ui/mergeClassNames";
import { SingleSelect } from "../ui/SingleSelect";
import { confirmWorkspaceSwitch } from "./confirmLeaving";
import { isChoiceMissing, switcherEntries, withPersonalWorkspace, workspaceLabel } from "./switcherEntries";
import { setWorkspaceSlug } from "./useCurrentWorkspace";
import { WorkspaceSwitchBlockedTooltip } from "./WorkspaceSwitchBlockedTooltip";
import { useWorkspaces } from "./workspaceQueries";
import { workspacePath } from "./workspaceSelection";

interface WorkspaceSwitcherProps {
  currentSlug: string;
  /** False while the current workspace is in effect without a choice. It isn't marked then beside an organisation. */
  isChosen?: boolean;
  /** The analytics event of the place where the switcher stands. */
  event?: MixpanelEvent;
  /**
   * Outside the portal, after the choice is remembered. The portal opens the workspace, and has a personal dashboard also
   * for somebody without a personal workspace.
   */
  onSwitch?: (entry: WorkspaceListEntry) => void;
  /** Also names the only workspace of somebody who has no other. */
  isShownAlone?: boolean;
  /** Leaves the name out. */
  isCompact?: boolean;
  className?: string;
}

export function WorkspaceSwitcher({
  currentSlug,
  isChosen = true,
  event = MixpanelEvent.WebappSwitchWorkspace,
  onSwitch,
  isShownAlone = false,
  isCompact = false,
  className,
}: WorkspaceSwitcherProps) {
  const navigate = useNavigate();
  const { data: workspaces } = useWorkspaces();
  const entries = switcherEntries(onSwitch ? workspaces : withPersonalWorkspace(workspaces));
  const userName = useAtomValue(userAtom)?.name;
  const isPresenting = useAtomValue(isPresentingAtom);
  if (entries.length < (isShownAlone ? 1 : 2)) return null;

  const choose = async (slug: string) => {
    const entry = entries.find((candidate) => candidate.slug === slug);
    if (!entry) return;
    if (slug !== currentSlug) {
      if (!(await confirmWorkspaceSwitch())) return;
      mixpanelService.track(event, { fromSlug: currentSlug, toSlug: slug, toType: entry.type });
    }
    setWorkspaceSlug(slug);
    if (onSwitch) onSwitch(entry);
    else await navigate(workspacePath(slug));
  };
  const select = (
    <SingleSelect
      ariaLabel="Workspace"
      placeholder="Workspace"
      value={isChoiceMissing(entries, isChosen ? currentSlug : null) ? null : currentSlug}
      onChange={(slug) => void choose(slug)}
      options={entries.map((entry) => ({
        value: entry.slug,
        label: workspaceLabel(entry, userName),
        description: (onSwitch && entry.type === "org" && entry.role) || undefined,
      }))}
      disabled={isPresenting}
      selectedStyle="highlight"
      contentClassName="z-menu"
      align={onSwitch ? "end" : "start"}
      icon={<ChevronsUpDown size={16} className="text-ink-muted" />}
      hideLabel={isCompact}
      className={mergeClassNames("h-8", className)}
    />
  );
  return isPresenting ? <WorkspaceSwitchBlockedTooltip>{select}</WorkspaceSwitchBlockedTooltip> : select;
}
