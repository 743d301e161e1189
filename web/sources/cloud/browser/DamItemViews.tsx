import { Folder } from "lucide-react";
import type { ReactNode } from "react";
import type { DamBrowseItem } from "../../../api/damApi";
import { formatBytes, formatDateSlashed, formatDurationOrEmpty } from "../../../lib/formatters";
import { FileName } from "../../../ui/FileName";
import { ListRow, ListTile } from "../../../ui/ListRow";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { Spinner } from "../../../ui/Spinner";
import type { DamFileState } from "./damFileState";
import { useDamThumbnailUrl } from "./useDamThumbnailUrl";

/** A folder may hold thousands of files: the browser lays out and paints only those in view. */
const ROW = "[content-visibility:auto] [contain-intrinsic-height:auto_48px]";
const TILE = "[content-visibility:auto] [contain-intrinsic-height:auto_134px]";

const counted = (count: number | undefined, noun: string) =>
  count === undefined ? [] : [`${count} ${noun}${count === 1 ? "" : "s"}`];

const folderCounts = ({ childFileCount, childFolderCount }: DamBrowseItem) =>
  [...counted(childFileCount, "File"), ...counted(childFolderCount, "Folder")].join(", ");

interface FolderProps {
  item: DamBrowseItem;
  onOpen: (item: DamBrowseItem) => void;
}

export function DamFolderRow({ item, onOpen }: FolderProps) {
  return (
    <ListRow
      tile={
        <ListTile>
          <Folder size={16} aria-hidden />
        </ListTile>
      }
      name={<FileName name={item.name} />}
      more={folderCounts(item)}
      onSelect={() => onOpen(item)}
      className={ROW}
    />
  );
}

export function DamFolderTile({ item, onOpen }: FolderProps) {
  return (
    <button
      type="button"
      onClick={() => onOpen(item)}
      className={mergeClassNames(
        "flex min-w-0 flex-col gap-1.5 rounded-md p-1.5 text-left hover:bg-hover",
        TILE,
      )}
    >
      <span className="grid aspect-video w-full place-items-center rounded-sm bg-control text-ink-muted">
        <Folder size={24} strokeWidth={1.5} aria-hidden />
      </span>
      <span className="w-full">
        <FileName name={item.name} className="text-body-sm font-medium" />
        <span className="block truncate text-body-xs text-ink-muted">{folderCounts(item)}</span>
      </span>
    </button>
  );
}

interface FileProps {
  item: DamBrowseItem;
  state: DamFileState;
  isSelected: boolean;
  actions: ReactNode;
}

/** What tells two files with similar names apart. */
function fileFacts({ duration, fileSize, createdAt }: DamBrowseItem, state: DamFileState): string[] {
  const isPrepared = state.kind === "prepared" || state.kind === "live";
  const length = isPrepared ? formatDurationOrEmpty(duration) : "";
  const progress = state.kind === "preparing" && state.percent > 0 ? `${Math.round(state.percent)}%` : "";
  return [progress, length || formatBytes(fileSize), formatDateSlashed(createdAt)].filter(Boolean);
}

function DamFileMeta({ item, state }: Pick<FileProps, "item" | "state">) {
  return (
    <span className="flex min-w-0 gap-2 tabular-nums">
      {fileFacts(item, state).map((fact) => (
        <span key={fact} className="truncate">
          {fact}
        </span>
      ))}
    </span>
  );
}

function DamFileThumbnail({ url, className }: { url: string | null | undefined; className: string }) {
  const imageUrl = useDamThumbnailUrl(url);
  if (!url) return <span className="text-[10px] font-medium">MP4</span>;
  return imageUrl ? (
    <img src={imageUrl} alt="" loading="lazy" decoding="async" className={className} />
  ) : null;
}

export function DamFileRow({ item, state, isSelected, actions }: FileProps) {
  return (
    <ListRow
      current={isSelected}
      tile={
        <ListTile veil={state.kind === "preparing" && <Spinner size={16} aria-hidden />}>
          <DamFileThumbnail url={item.thumbnailUrl} className="size-9 rounded-sm object-cover" />
        </ListTile>
      }
      name={<FileName name={item.name} />}
      more={<DamFileMeta item={item} state={state} />}
      actions={actions}
      className={ROW}
    />
  );
}

export function DamFileTile({ item, state, isSelected, actions }: FileProps) {
  return (
    <div
      data-current={isSelected || undefined}
      className={mergeClassNames(
        "group/row flex min-w-0 flex-col gap-1.5 rounded-md p-1.5",
        TILE,
        isSelected && "bg-selected",
      )}
    >
      <span className="relative grid aspect-video w-full place-items-center overflow-hidden rounded-sm bg-stage text-white/70">
        <DamFileThumbnail url={item.thumbnailUrl} className="size-full object-contain" />
        {state.kind === "preparing" && (
          <span className="absolute inset-0 grid place-items-center bg-black/60 text-white">
            <Spinner size={24} aria-hidden />
          </span>
        )}
      </span>
      <FileName name={item.name} className="text-body-sm font-medium" />
      <span className="-mt-1.5 flex h-6 items-center justify-between gap-1 text-body-xs text-ink-muted [&_button]:size-6">
        <DamFileMeta item={item} state={state} />
        {actions}
      </span>
    </div>
  );
}
