import { memo, type ReactNode, useState } from "react";
import type { DamBrowseItem } from "../../../api/damApi";
import type { StorageProvider } from "../../../stores/vocabulary";
import { Button } from "../../../ui/Button";
import { LoadMoreSentinel, useGrowingList } from "../../../ui/growingList";
import { Spinner } from "../../../ui/Spinner";
import { useFallbackFocus } from "../../../ui/useFallbackFocus";
import { useDamPrepare } from "../preparation/cloudPreparation";
import { DamBrowserToolbar, DamDisplayMode } from "./DamBrowserToolbar";
import { DamFileActions } from "./DamFileActions";
import { DamFileRow, DamFileTile, DamFolderRow, DamFolderTile } from "./DamItemViews";
import { type DamFileFacts, type DamFileState, useDamFileRowState } from "./damFileState";
import { isFile, useDamNavigation } from "./useDamNavigation";
import { useDamSearch } from "./useDamSearch";

interface DAMBrowserProps extends DamFileFacts {
  damType: StorageProvider;
  /** Whether it stands in a list of its own once it is prepared; otherwise it has a check mark here. */
  isHidden: (file: DamBrowseItem) => boolean;
  isQueueFull: boolean;
}

/** A connected provider's files. */
export function DAMBrowser({ isHidden, ...props }: DAMBrowserProps) {
  const [displayMode, setDisplayMode] = useState<DamDisplayMode>(DamDisplayMode.LIST);
  const navigation = useDamNavigation(props.damType);
  const { isInFolder, visibleData, breadcrumbs, selectedAccountId } = navigation;
  const search = useDamSearch(navigation.loadAllPages);

  const isListedAbove = (item: DamBrowseItem) => isInFolder && isFile(item) && isHidden(item);
  const hidden = visibleData.filter(isListedAbove);
  const items = visibleData.filter((item) => !isListedAbove(item));
  const found = search.filterItems(items);
  const isFoundAbove = Boolean(search.filterItems(hidden)?.length);

  return (
    <section aria-label="Files" className="flex min-h-60 flex-1 flex-col gap-1">
      <DamBrowserToolbar
        breadcrumbs={breadcrumbs}
        onJump={navigation.navigateToBreadcrumb}
        onParent={navigation.navigateToParent}
        search={search}
        displayMode={displayMode}
        onDisplayMode={setDisplayMode}
      />
      <DamContentArea
        navigation={navigation}
        items={found ?? items}
        listKey={`${breadcrumbs.map(({ id }) => id).join("/")} ${search.isSearching ? search.searchQuery : ""}`}
        searchLoading={search.searchLoading}
        emptyNote={isFoundAbove ? FOUND_ABOVE : found ? NOT_FOUND : hidden.length > 0 ? ALL_ABOVE : EMPTY}
      >
        {(shown) => (
          <DamItemList
            items={shown}
            {...{ ...props, displayMode, isInFolder }}
            accountId={selectedAccountId}
            folderId={breadcrumbs.at(-1)?.id}
            onOpen={(item) => navigation.navigateToItem(item, search.close)}
          />
        )}
      </DamContentArea>
    </section>
  );
}

const FOUND_ABOVE = {
  title: "Ready to present",
  text: "What you search for is listed above, under Ready to present.",
};
const NOT_FOUND = {
  title: "No results found",
  text: "Check the spelling, or search in another folder.",
};
const ALL_ABOVE = { title: "No items found", text: "The videos of this folder are listed above." };
const EMPTY = { title: "No items found", text: "There are no folders or videos here." };

interface DamContentAreaProps {
  navigation: ReturnType<typeof useDamNavigation>;
  items: readonly DamBrowseItem[];
  /** Another list begins at its top. */
  listKey: string;
  searchLoading: boolean;
  emptyNote: { title: string; text: string };
  /** Of a long list, only what was scrolled to is shown. */
  children: (shown: readonly DamBrowseItem[]) => ReactNode;
}

/** The items of a place, or why there are none. Loads more at its end. */
function DamContentArea({ navigation, items, listKey, searchLoading, ...props }: DamContentAreaProps) {
  const { loading, hasFailed, hasMore } = navigation;
  const scrollArea = useFallbackFocus<HTMLDivElement>(`${loading} ${hasFailed}`);
  const shown = useGrowingList(items.length, listKey);
  return (
    <div
      ref={scrollArea}
      tabIndex={-1}
      className="-mx-1.5 min-h-0 flex-1 -outline-offset-2 overflow-y-auto overscroll-contain [scrollbar-color:var(--line-field)_transparent] [scrollbar-width:thin]"
    >
      {loading && <LoadingNote text="Loading..." />}
      {hasFailed && (
        <EmptyNote title="Failed to load data" text="The files here could not be listed.">
          <Button variant="secondary" size="sm" onClick={navigation.reload}>
            Try again
          </Button>
        </EmptyNote>
      )}
      {!loading && !hasFailed && items.length === 0 && !hasMore && !searchLoading && (
        <EmptyNote {...props.emptyNote} />
      )}
      {props.children(items.slice(0, shown.count))}
      {searchLoading && <LoadingNote text="Searching all files here..." />}
      {shown.hasMore && (
        <LoadMoreSentinel key={shown.count} scrollArea={scrollArea} onReached={shown.showMore} />
      )}
      {hasMore && !shown.hasMore && !searchLoading && (
        <LoadMoreSentinel
          scrollArea={scrollArea}
          isLoading={navigation.paginationLoading}
          onReached={navigation.loadMore}
        />
      )}
    </div>
  );
}

interface DamItemListProps extends Omit<DAMBrowserProps, "isHidden"> {
  items: readonly DamBrowseItem[];
  displayMode: DamDisplayMode;
  isInFolder: boolean;
  accountId: string | null;
  folderId?: string;
  onOpen: (item: DamBrowseItem) => void;
}

function DamItemList({ items, isInFolder, isPrepared, isOnAir, onOpen, ...props }: DamItemListProps) {
  const rowStateOf = useDamFileRowState({ isPrepared, isOnAir });
  const isGrid = props.displayMode === DamDisplayMode.GRID;
  const FolderView = isGrid ? DamFolderTile : DamFolderRow;

  return (
    <div className={isGrid ? "grid grid-cols-2 gap-x-1 gap-y-2" : undefined}>
      {items.map((item) =>
        isInFolder && isFile(item) ? (
          <DamFile key={item.id} item={item} {...rowStateOf(item)} {...props} />
        ) : (
          <FolderView key={item.id} item={item} onOpen={onOpen} />
        ),
      )}
    </div>
  );
}

interface DamFileProps
  extends Omit<DamItemListProps, "items" | "isInFolder" | "isPrepared" | "isOnAir" | "onOpen"> {
  item: DamBrowseItem;
  state: DamFileState;
  isSelected: boolean;
}

/** Of thousands of files, only those whose own state changes are rendered again. */
const DamFile = memo(function DamFile({
  damType,
  accountId,
  folderId,
  displayMode,
  isQueueFull,
  ...file
}: DamFileProps) {
  const { item, state } = file;
  const { prepare, cancel } = useDamPrepare(damType, { accountId, folderId });
  const FileView = displayMode === DamDisplayMode.GRID ? DamFileTile : DamFileRow;
  return (
    <FileView
      {...file}
      actions={
        <DamFileActions
          name={item.name}
          state={state}
          isQueueFull={isQueueFull}
          onPrepare={() => void prepare(item)}
          onCancel={() => cancel(item)}
        />
      }
    />
  );
});

/** Appears late: a quick answer must not flicker. */
function LoadingNote({ text }: { text: string }) {
  return (
    <p
      role="status"
      className="flex animate-fade-in items-center justify-center gap-2 py-8 text-body-sm text-ink-muted [animation-delay:300ms] [animation-fill-mode:both]"
    >
      <Spinner size={16} aria-hidden />
      {text}
    </p>
  );
}

export function EmptyNote({ title, text, children }: { title: string; text?: string; children?: ReactNode }) {
  return (
    <div className="flex flex-col items-center px-4 py-8 text-center text-balance">
      <h3 className="text-h3">{title}</h3>
      {text && <p className="mt-1 text-body-sm text-ink-muted">{text}</p>}
      {children && <div className="mt-4 flex gap-2">{children}</div>}
    </div>
  );
}
