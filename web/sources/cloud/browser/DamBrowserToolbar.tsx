import { ChevronRight, LayoutGrid, List, Search, X } from "lucide-react";
import { Fragment } from "react";
import { IconButton } from "../../../ui/IconButton";
import { Input } from "../../../ui/Input";
import { isComposing } from "../../../ui/isComposing";
import type { DamBreadcrumb } from "./damPlace";
import type { DamSearch } from "./useDamSearch";

export const DamDisplayMode = { LIST: "list", GRID: "grid" } as const;
export type DamDisplayMode = (typeof DamDisplayMode)[keyof typeof DamDisplayMode];

interface DamBrowserToolbarProps {
  breadcrumbs: readonly DamBreadcrumb[];
  onJump: (index: number) => void;
  onParent: () => void;
  search: DamSearch;
  displayMode: DamDisplayMode;
  onDisplayMode: (mode: DamDisplayMode) => void;
}

export function DamBrowserToolbar(props: DamBrowserToolbarProps) {
  const { breadcrumbs, onJump, onParent, search, displayMode, onDisplayMode } = props;
  const isList = displayMode === DamDisplayMode.LIST;
  return (
    <div className="flex h-8 shrink-0 items-center gap-1">
      {search.isSearching ? (
        <SearchField search={search} />
      ) : (
        <>
          <DamBreadcrumbs {...{ breadcrumbs, onJump, onParent }} />
          <IconButton label="Search" onClick={() => void search.open()}>
            <Search size={16} />
          </IconButton>
        </>
      )}
      <IconButton
        label={isList ? "Show as grid" : "Show as list"}
        onClick={() => onDisplayMode(isList ? DamDisplayMode.GRID : DamDisplayMode.LIST)}
      >
        {isList ? <LayoutGrid size={16} /> : <List size={16} />}
      </IconButton>
    </div>
  );
}

function SearchField({ search }: { search: DamSearch }) {
  return (
    <div className="relative min-w-0 flex-1">
      <Search size={16} aria-hidden className="absolute inset-y-0 left-2.5 my-auto text-ink-muted" />
      <Input
        autoFocus
        type="search"
        placeholder="Search..."
        aria-label="Search"
        value={search.searchQuery}
        onChange={(event) => search.onChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== "Escape" || isComposing(event)) return;
          event.stopPropagation();
          search.close();
        }}
        className="h-8 px-8 text-body-sm [&::-webkit-search-cancel-button]:hidden"
      />
      <IconButton
        label="Close search"
        size="sm"
        onClick={search.close}
        className="absolute inset-y-0 right-1 my-auto"
      >
        <X size={16} />
      </IconButton>
    </div>
  );
}

type Crumb = { label: string; title?: string; index: number; isCurrent?: boolean };

/** Of a long trail only its ends, with the way to the parent between them. */
function shownCrumbs(breadcrumbs: readonly DamBreadcrumb[]): Crumb[] {
  const last = breadcrumbs.length - 1;
  const crumbs = breadcrumbs.map(({ label }, index) => ({ label, index, isCurrent: index === last }));
  if (crumbs.length <= 2) return crumbs;
  const parent = { label: "...", title: breadcrumbs[last - 1]?.label, index: last - 1 };
  return [...crumbs.slice(0, 1), parent, ...crumbs.slice(-1)];
}

type DamBreadcrumbsProps = Pick<DamBrowserToolbarProps, "breadcrumbs" | "onJump" | "onParent">;

function DamBreadcrumbs({ breadcrumbs, onJump, onParent }: DamBreadcrumbsProps) {
  const isLong = breadcrumbs.length > 2;
  return (
    <nav aria-label="Folders" className="-ml-1.5 flex min-w-0 flex-1 items-center text-body-sm">
      {shownCrumbs(breadcrumbs).map(({ label, title, index, isCurrent }, position) => (
        <Fragment key={index}>
          {position > 0 && <ChevronRight size={12} aria-hidden className="shrink-0 text-ink-muted" />}
          {isCurrent && isLong ? (
            <span aria-current="page" title={label} className="truncate px-1.5 font-medium">
              {label}
            </span>
          ) : (
            <button
              type="button"
              aria-current={isCurrent ? "page" : undefined}
              aria-label={title && `Up to ${title}`}
              title={title ?? label}
              onClick={() => (title ? onParent() : onJump(index))}
              className={`h-7 rounded-md px-1.5 hover:bg-hover ${isCurrent ? "truncate font-medium" : "shrink-0 text-ink-muted hover:text-ink"}`}
            >
              {label}
            </button>
          )}
        </Fragment>
      ))}
    </nav>
  );
}
