import type { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import type { WorkspaceListEntry } from "../api/types";
import { isPresentingAtom } from "../stores/activityState";
import { userAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";
import { SingleSelect } from "../ui/SingleSelect";
import { switcherEntries, workspaceLabel } from "./switcherEntries";
import { setWorkspaceSlug } from "./useCurrentWorkspace";
import { WorkspaceSwitchBlockedTooltip } from "./WorkspaceSwitchBlockedTooltip";
import { useWorkspaces } from "./workspaceQueries";

interface WorkspaceSwitcherProps {
  currentSlug: string;
  /** The surface's own name for the switch. */
  event: MixpanelEvent;
  /** After the choice is remembered. */
  onSwitch: (entry: WorkspaceListEntry) => void;
}

export function WorkspaceSwitcher({ currentSlug, event, onSwitch }: WorkspaceSwitcherProps) {
  const entries = switcherEntries(useWorkspaces().data);
  const userName = useAtomValue(userAtom)?.name;
  const isPresenting = useAtomValue(isPresentingAtom);
  if (entries.length < 2) return null;

  const choose = (slug: string) => {
    const entry = entries.find((candidate) => candidate.slug === slug);
    if (!entry) return;
    if (slug !== currentSlug) {
      mixpanelService.track(event, { fromSlug: currentSlug, toSlug: slug, toType: entry.type });
    }
    setWorkspaceSlug(slug);
    onSwitch(entry);
  };
  const select = (
    <SingleSelect
      ariaLabel="Workspace"
      placeholder="Workspace"
      value={currentSlug}
      onChange={choose}
      options={entries.map((entry) => ({ value: entry.slug, label: workspaceLabel(entry, userName) }))}
      disabled={isPresenting}
      selectedStyle="highlight"
      className="h-8"
    />
  );
  return isPresenting ? <WorkspaceSwitchBlockedTooltip>{select}</WorkspaceSwitchBlockedTooltip> : select;
}
