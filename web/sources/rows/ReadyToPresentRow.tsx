import { AppWindow, FileVideo, Monitor, TriangleAlert, X, Zap } from "lucide-react";
import { createContext, type ReactNode, useContext } from "react";
import { MirisLogo } from "../../scene3d/account/MirisLogo";
import { isFileOnAirAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { viewerLossOfAtom } from "../../stores/viewerLosses";
import { Button } from "../../ui/Button";
import { DrmBadge } from "../../ui/DrmBadge";
import { FileName } from "../../ui/FileName";
import { IconButton } from "../../ui/IconButton";
import { InfoTooltip } from "../../ui/InfoTooltip";
import { useKeptFact } from "../../ui/keptPlaces";
import { ListRow, ListTile } from "../../ui/ListRow";
import { LockGlyph } from "../../ui/LockGlyph";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { exceptSecondClick } from "../../ui/repeatedClicks";
import { Spinner } from "../../ui/Spinner";
import { StatusDot } from "../../ui/StatusDot";
import { ListThumbnail } from "./ListThumbnail";
import { ProviderSourceIcon } from "./ProviderSourceIcon";
import type { ReadyItem } from "./readyItem";
import {
  hasKeyframeWarning,
  isBusyItem,
  NEWER_EXPORT_TEXTS,
  realTimeLosses,
  secondLineOf,
  viewerNotesOf,
} from "./readyItemText";
import { ColourWarningBadge, MissingEndBadge, SeekingWarningBadge } from "./warningBadges";

interface ReadyToPresentRowProps {
  item: ReadyItem;
  onSelect: (item: ReadyItem) => void;
  onRemove?: (item: ReadyItem) => void;
  /** `onRemove` asks before it ends what viewers see. */
  isRemovableOnAir?: boolean;
  onRetry?: (item: ReadyItem) => void;
  active?: boolean;
  removeLabel?: string;
  /** What removing does beside that, shown when the pointer rests on the button. */
  removeTitle?: string;
  /** Offered beside what goes wrong only in real time. Null says only what does. */
  onBufferInstead?: ((item: ReadyItem) => void) | null;
  onAddExport?: () => void;
  /** Instead of the tile's corner sign. */
  statusDot?: ReactNode;
}

/** Somebody points at the list, and its rows keep their places. */
export const AreRowsHeld = createContext(false);

export function ReadyToPresentRow({
  item,
  onSelect,
  onRemove,
  isRemovableOnAir = false,
  onRetry,
  active = false,
  removeLabel,
  removeTitle,
  onBufferInstead,
  onAddExport,
  statusDot,
}: ReadyToPresentRowProps) {
  const isOnAir = useAtomValue(isFileOnAirAtom)(item.id);
  const loss = useAtomValue(viewerLossOfAtom)(item.sourceAssetId ?? item.id);
  // Found out late, they would move the next row under the mouse. The selected row may unfold.
  const isHeld = useContext(AreRowsHeld) && !active;
  const notes = useKeptFact(viewerNotesOf(item, loss), isHeld);
  const losses = useKeptFact(realTimeLosses(item, loss), isHeld);
  const newerExport = useKeptFact(item.newerExport, isHeld);
  const [exportNote, addLabel] = newerExport ? NEWER_EXPORT_TEXTS[newerExport] : [];
  const failed = item.status === "failed";
  const retry = failed ? onRetry : undefined;
  const clickable = item.selectable || retry !== undefined;
  const dimmed = !clickable && !failed && !active && item.source !== "screenshare" && item.source !== "miris";

  return (
    <>
      <ListRow
        current={active}
        onSelect={clickable ? () => (retry ?? onSelect)(item) : undefined}
        tile={<Tile item={item} corner={statusDot} />}
        name={
          <FileName name={item.name} className={isBusyItem(item) || dimmed ? "text-ink-muted" : undefined} />
        }
        more={<SecondLine item={item} retryable={retry !== undefined} />}
        actions={
          onRemove &&
          (isRemovableOnAir || !isOnAir) && (
            <RemoveButton item={item} label={removeLabel} title={removeTitle} onRemove={onRemove} />
          )
        }
      />
      {/* Which cut the next start takes matters only for the selected one. */}
      {exportNote && (addLabel ? onAddExport : active) && (
        <p className="flex items-center gap-2 pb-1 pl-[54px] text-body-xs text-ink-muted">
          {exportNote}
          {addLabel && (
            <Button variant="secondary" size="xs" onClick={onAddExport}>
              {addLabel}
            </Button>
          )}
        </p>
      )}
      {notes.map((note) => (
        <p key={note} className="pb-1 pl-[54px] text-body-xs text-ink-muted">
          {note}
        </p>
      ))}
      {onBufferInstead !== undefined && losses.length > 0 && (
        <p className="flex items-center gap-2 pb-1 pl-[54px] text-body-xs text-ink-muted">
          {losses.join(" ")}
          {onBufferInstead && (
            <Button variant="secondary" size="xs" onClick={() => onBufferInstead(item)}>
              Buffer it
            </Button>
          )}
        </p>
      )}
    </>
  );
}

function Tile({ item, corner }: { item: ReadyItem; corner?: ReactNode }) {
  const picture = pictureOf(item);
  const sign = signOf(item);
  const isBlack = picture !== null && isProtected(item);
  return (
    <ListTile
      className={mergeClassNames(
        isBlack && "bg-stage text-white group-data-current/row:bg-stage",
        !picture && item.status === "failed" && "text-danger",
      )}
      corner={corner ?? cornerOf(item)}
      veil={picture && sign}
    >
      {picture ?? sign ?? <FileVideo size={18} aria-hidden />}
    </ListTile>
  );
}

const isProtected = ({ source, drmProtected, isDrm }: ReadyItem) =>
  source !== "screenshare" && (drmProtected ?? isDrm ?? false);

function pictureOf(item: ReadyItem): ReactNode {
  if (item.source === "miris") return <MirisLogo />;
  if (item.source === "screenshare") {
    return item.isScreen ? <Monitor size={16} aria-hidden /> : <AppWindow size={16} aria-hidden />;
  }
  if (isProtected(item)) return <LockGlyph size={16} />;
  if (!item.thumbnailUrl) return null;
  return <ListThumbnail thumbnailUrl={item.thumbnailUrl} vttUrl={item.vttUrl} />;
}

/** The item's status; overlays its thumbnail when there is one. */
function signOf(item: ReadyItem): ReactNode {
  if (item.status === "failed") return <TriangleAlert size={16} aria-hidden />;
  return isBusyItem(item) ? <Spinner size={16} aria-hidden /> : null;
}

/** A value and not a component: without a sign there is no corner at all. */
function cornerOf({ source, status }: ReadyItem): ReactNode {
  if (source === "local") return <StatusDot tone="success" />;
  if (source === "webrtc") return <Zap size={10} aria-hidden />;
  if (["mediapackage", "screenshare", "miris"].includes(source) || status === "failed") return null;
  return <ProviderSourceIcon source={source} />;
}

function SecondLine({ item, retryable }: { item: ReadyItem; retryable: boolean }) {
  const { parts, kind } = secondLineOf(item, retryable);
  return (
    <span className="flex items-center gap-2" title={kind === "failure" ? item.error : item.disabledReason}>
      {parts.map((part) => (
        <span key={part} className={mergeClassNames("truncate", kind === "failure" && "text-danger")}>
          {part}
        </span>
      ))}
      {/* A row that can be chosen is a button, which holds no other. */}
      {kind === "state" && item.stepPhase === "converting" && !item.selectable && (
        <InfoTooltip title="Some video formats require additional processing before buffering" />
      )}
      {kind !== "failure" && item.isDrm && <DrmBadge />}
      {kind === "state" && item.warning && <ColourWarningBadge detail={item.warning} />}
      {kind === "state" && item.missingEndSec ? <MissingEndBadge seconds={item.missingEndSec} /> : null}
      {kind === "state" && item.status === "ready" && hasKeyframeWarning(item) && (
        <SeekingWarningBadge keyframeGapSec={item.keyframeGapSec ?? 0} />
      )}
    </span>
  );
}

interface RemoveButtonProps {
  item: ReadyItem;
  label?: string;
  title?: string;
  onRemove: (item: ReadyItem) => void;
}

function RemoveButton({ item, label = `Remove ${item.name}`, title = label, onRemove }: RemoveButtonProps) {
  const removing = item.status === "removing";
  return (
    <IconButton
      label={removing ? `Removing ${item.name}` : label}
      title={removing ? "Removing..." : title}
      disabled={removing}
      onClick={exceptSecondClick(() => onRemove(item))}
    >
      {removing ? <Spinner size={16} aria-hidden /> : <X size={16} />}
    </IconButton>
  );
}
