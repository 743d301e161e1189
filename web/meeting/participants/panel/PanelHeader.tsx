import { Search, SlidersHorizontal, UserPlus, X } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../../ui/IconButton";
import { Input } from "../../../ui/Input";
import { PopoverClose } from "../../../ui/Popover";
import { Spinner } from "../../../ui/Spinner";

interface PanelHeaderProps {
  search: string;
  isSearching: boolean;
  onSearch: (text: string) => void;
  onClearSearch: () => void;
  onInviteAll?: () => void;
  /** Without it, the meeting's permissions are not this person's to manage. */
  onOpenPermissions?: () => void;
}

export function PanelHeader({
  search,
  isSearching,
  onSearch,
  onClearSearch,
  onInviteAll,
  onOpenPermissions,
}: PanelHeaderProps) {
  /** Null before the first search: opening the panel leaves the focus where it is. */
  const [isInSearch, setInSearch] = useState<boolean | null>(null);

  if (isInSearch) {
    const leave = () => {
      onClearSearch();
      setInSearch(false);
    };
    return (
      <header className="relative flex h-12 shrink-0 items-center px-2">
        <Input
          autoFocus
          name="participants-search"
          placeholder="Search participants"
          aria-label="Search participants"
          autoComplete="off"
          autoCorrect="off"
          autoCapitalize="off"
          spellCheck={false}
          value={search}
          onChange={(event) => onSearch(event.target.value)}
          className="h-9 pr-10"
        />
        <span className="absolute right-3.5 grid size-8 place-items-center text-ink-muted">
          {isSearching ? (
            <Spinner size={16} />
          ) : (
            <IconButton label="Clear search" size="sm" onClick={leave}>
              <X size={16} />
            </IconButton>
          )}
        </span>
      </header>
    );
  }
  return (
    <header className="flex h-12 shrink-0 items-center pr-2 pl-4">
      <h2 className="mr-auto text-h3">Participants</h2>
      <IconButton
        label="Search participants"
        // Takes the focus back from the field that stood here.
        autoFocus={isInSearch === false}
        onClick={() => setInSearch(true)}
      >
        <Search size={16} />
      </IconButton>
      {onInviteAll && (
        <IconButton label="Invite all participants" onClick={onInviteAll}>
          <UserPlus size={16} />
        </IconButton>
      )}
      {onOpenPermissions && (
        <IconButton label="Manage permissions" onClick={onOpenPermissions}>
          <SlidersHorizontal size={16} />
        </IconButton>
      )}
      <PopoverClose asChild>
        <IconButton label="Close">
          <X size={16} />
        </IconButton>
      </PopoverClose>
    </header>
  );
}
