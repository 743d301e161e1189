import { memo, type ReactNode, useEffect, useState } from "react";
import type { DamBrowseItem } from "../../../api/damApi";
import { isVideoFileName } from "../../../lib/fileNames";
import { useAtomValue } from "../../../stores/sharedStore";
import type { StorageProvider } from "../../../stores/vocabulary";
import { DamItemType } from "../../../stores/vocabulary";
import { Button } from "../../../ui/Button";
import { LoadMoreSentinel, useGrowingList } from "../../../ui/growingList";
import { Spinner } from "../../../ui/Spinner";
import { useFallbackFocus } from "../../../ui/useFallbackFocus";
import { cancelPreparation, prepareCloudFile } from "../preparation/cloudPreparation";
import { DamBrowserToolbar, DamDisplayMode } from "./DamBrowserToolbar";
import { DamFileActions } from "./DamFileActions";
import { DamFileRow, DamFileTile, DamFolderRow, DamFolderTile } from "./DamItemViews";
import { navigationOf } from "./DamNavigation";
import { type DamFileState, preparingFilesAtom, selectedCloudFileAtom } from "./damFileState";
import { DamNavLevel } from "./damPlace";
import { useDamSearch } from "./useDamSearch";

interface DAMBrowserProps {
  damType: StorageProvider;
  /** Whether the file, as it is now, is ready to present. */
  isPrepared: (file: DamBrowseItem) => boolean;
  /** Whether it stands in a list of its own for that; otherwise it has a check mark here. */
  isHidden: (file: DamBrowseItem) => boolean;
  /** Whether viewers see it, also from another page of this presenter. */
  isOnAir: (file: DamBrowseItem) => boolean;
  isQueueFull: boolean;
}

const isFile = ({ type }: DamBrowseItem) => type === DamItemType.FILE;

/** A connected provider's files. It opens where the presenter left it. */
export function DAMBrowser(props: DAMBrowserProps) {
  const { damType, isPrepared, isHidden, isOnAir, isQueueFull } = props;
  const [navigation] = useState(() => navigationOf(damType));
  const [displayMode, setDisplayMode] = useState<DamDisplayMode>(DamDisplayMode.LIST);
  const { place, items, phase, next, isLoadingMore } = useAtomValue(navigation.listing);
  const search = useDamSearch(() => navigation.loadAllPages());
  const scrollArea = useFallbackFocus<HTMLDivElement>(phase);

  useEffect(() => {
    void navigation.start();
    return () => navigation.close();
  }, [navigation]);

  const isInFolder = place.currentLevel === DamNavLevel.CHILDREN;
  const isListed = (file: DamBrowseItem) => isVideoFileName(file.name) && !isHidden(file);
  const visibleData = isInFolder ? items.filter((item) => !isFile(item) || isListed(item)) : items;
  const found = search.filterItems(visibleData);
  const listed = found ?? visibleData;
  const hidden = isInFolder ? items.filter((item) => isFile(item) && isHidden(item)) : [];
  const isFoundAbove = Boolean(search.filterItems(hidden)?.length);
  const listKey = `${place.breadcrumbs.map(({ id }) => id).join("/")} ${search.isSearching ? search.query : ""}`;
  const { count, hasMore, showMore } = useGrowingList(listed.length, listKey);
  const shown = listed.slice(0, count);

  function open(item: DamBrowseItem) {
    search.close();
    void navigation.navigateToItem(item);
  }

  return (
    <section aria-label="Files" className="flex min-h-60 flex-1 flex-col gap-1">
      <DamBrowserToolbar
        breadcrumbs={place.breadcrumbs}
        onJump={(index) => void navigation.navigateToBreadcrumb(index)}
        search={search}
        displayMode={displayMode}
        onDisplayMode={setDisplayMode}
      />
      <div
        ref={scrollArea}
        tabIndex={-1}
        className="-mx-1.5 min-h-0 flex-1 -outline-offset-2 overflow-y-auto overscroll-contain [scrollbar-color:var(--line-field)_transparent] [scrollbar-width:thin]"
      >
        {phase === "loading" && <LoadingNote text="Loading..." />}
        {phase === "failed" && (
          <EmptyNote title="Failed to load data" text="The files here could not be listed.">
            <Button variant="secondary" size="sm" onClick={() => void navigation.reload()}>
              Try again
            </Button>
          </EmptyNote>
        )}
        {phase === "ready" && shown.length === 0 && !next && !search.isLoading && (
          <EmptyNote
            title={isFoundAbove ? "Ready to present" : found ? "No results found" : "No items found"}
            text={
              isFoundAbove
                ? "What you search for is listed above, under Ready to present."
                : found
                  ? "Check the spelling, or search in another folder."
                  : hidden.length > 0
                    ? "The videos of this folder are listed above."
                    : "There are no folders or videos here."
            }
          />
        )}
        <DamItemList
          items={shown}
          {...{ damType, displayMode, isInFolder, isPrepared, isOnAir, isQueueFull }}
          accountId={place.selectedAccountId}
          folderId={place.breadcrumbs.at(-1)?.id}
          onOpen={open}
        />
        {search.isLoading && <LoadingNote text="Searching all files here..." />}
        {hasMore && <LoadMoreSentinel key={count} scrollArea={scrollArea} onReached={showMore} />}
        {next && !hasMore && !search.isLoading && (
          <LoadMoreSentinel
            scrollArea={scrollArea}
            isLoading={isLoadingMore}
            onReached={() => void navigation.loadMore()}
          />
        )}
      </div>
    </section>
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

const AVAILABLE: DamFileState = { kind: "available" };
const PREPARED: DamFileState = { kind: "prepared" };
const LIVE: DamFileState = { kind: "live" };

function DamItemList({ items, isInFolder, isPrepared, isOnAir, onOpen, ...props }: DamItemListProps) {
  const preparing = useAtomValue(preparingFilesAtom);
  const selected = useAtomValue(selectedCloudFileAtom);
  const isGrid = props.displayMode === DamDisplayMode.GRID;
  const FolderView = isGrid ? DamFolderTile : DamFolderRow;

  function stateOf(item: DamBrowseItem): DamFileState {
    if (isOnAir(item) || (selected?.isLive && selected.id === item.id)) return LIVE;
    if (isPrepared(item)) return PREPARED;
    const percent = preparing.get(item.id);
    return percent === undefined ? AVAILABLE : { kind: "preparing", percent };
  }

  return (
    <div className={isGrid ? "grid grid-cols-2 gap-x-1 gap-y-2" : undefined}>
      {items.map((item) =>
        isInFolder && isFile(item) ? (
          <DamFile
            key={item.id}
            item={item}
            state={stateOf(item)}
            isSelected={selected?.id === item.id}
            {...props}
          />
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
  const FileView = displayMode === DamDisplayMode.GRID ? DamFileTile : DamFileRow;
  return (
    <FileView
      {...file}
      actions={
        <DamFileActions
          name={item.name}
          state={state}
          isQueueFull={isQueueFull}
          onPrepare={() => void prepareCloudFile(damType, item, { accountId, folderId })}
          onCancel={() => cancelPreparation(damType, item.id)}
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
