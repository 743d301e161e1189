import { Fragment, useId } from "react";
import { formatDateTimeSlashed } from "../../lib/formatters";
import { FileBufferMode } from "../../policy/bufferModes";
import { forensicActiveAtom } from "../../policy/securityState";
import { useFileBufferMode } from "../../policy/useBufferModes";
import { supportsKeyFrameEncodingOption } from "../../publishing/whip/keyFrames";
import { isEntireScreenSharedAtom } from "../../publishing/whip/screenshareState";
import {
  isPresentationShownAtom,
  isPresentationUnderWayAtom,
  isReplaceableAtom,
} from "../../stores/presentation";
import { atom, followAtom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { useStreaming } from "../../streaming/useStreaming";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { InfoTooltip } from "../../ui/InfoTooltip";
import { KeptHeight, useKeptFact, useKeptPlaces } from "../../ui/keptPlaces";
import { StatusDot } from "../../ui/StatusDot";
import type { usePointedAt } from "../../ui/usePointedAt";
import { GoesLiveNote } from "../controls/GoesLiveNote";
import { NotesToggles } from "../notes/NotesToggles";
import { bufferBrowserFile, removeBrowserFile, selectBrowserFile } from "../presenting/browserFiles";
import { cancelCapture, liveCaptureAtom, readyCaptureAtom } from "../presenting/presenting";
import type { useReadyToPresentItems } from "../ready/useReadyToPresentItems";
import { KeptRows, rowIdentity } from "../rows/KeptRows";
import { ReadyToPresentRow } from "../rows/ReadyToPresentRow";
import type { ReadyItem } from "../rows/readyItem";
import { isReadyItemId } from "../rows/readyItems";
import { LIMIT_NOTE } from "../rows/SourceLimitRow";
import { useSeenList } from "../rows/useSeenList";
import { useScreenshareOptions } from "../screenshare/useScreenshareOptions";
import { AddAppIntegrations } from "./add/AddAppIntegrations";
import { AddScreenshare } from "./add/AddScreenshare";
import { AddVideoFile } from "./add/AddVideoFile";
import type { AddEntry } from "./add/addEntry";
import { useVideoFilePicker } from "./add/useVideoFilePicker";
import { closeSidePanel } from "./panels/sidePanel";

const ADD_ENTRIES: readonly AddEntry[] = [AddVideoFile, AddScreenshare, AddAppIntegrations];

const asRow = (item: ReadyItem) => ({ item });

/** Somebody has ticked that the films of this presentation need no question. */
const isShownUnaskedAtom = atom(false);
// The next presentation can be another client's.
followAtom(isPresentationUnderWayAtom, (isUnderWay) => {
  if (!isUnderWay) sharedStore.set(isShownUnaskedAtom, false);
});

/** Viewers see this list with the rest of the screen, from its first frame on. */
const isOnSharedScreenAtom = atom((get) => {
  if (!get(isPresentationUnderWayAtom)) return false;
  const row = (get(liveCaptureAtom) ?? get(readyCaptureAtom))?.row;
  // Only a window or a tab has a subtitle. Firefox doesn't say what is shared, nor does a capture window after a reload.
  return get(isEntireScreenSharedAtom) || (row?.source === "screenshare" && !row.subtitle);
});

interface ReadySectionProps extends ReturnType<typeof usePointedAt> {
  items: ReturnType<typeof useReadyToPresentItems>;
}

/** What can be presented next, and the ways to add more. */
export function ReadySection({ items, isPointedAt, pointer }: ReadySectionProps) {
  const id = useId();
  const { mode } = useFileBufferMode();
  const { releaseOthers } = useStreaming();
  const pickFiles = useVideoFilePicker();
  const options = useScreenshareOptions({ bufferedScreenshareSupported: supportsKeyFrameEncodingOption() });
  const capture = useAtomValue(readyCaptureAtom);
  const isPresenting = useAtomValue(isPresentationShownAtom);
  const isShownUnasked = useAtomValue(isShownUnaskedAtom);
  // What is stored can't carry this watermark, and isn't listed then.
  const mayBuffer = !useAtomValue(forensicActiveAtom);
  const hasContent = isPresenting || capture !== null || items.ready.length > 0;
  const isReady =
    isPresenting ||
    (capture !== null && !capture.row.disabledReason) ||
    items.ready.some(({ disabledReason }) => !disabledReason);

  const { isListed, request } = useSeenList(
    useAtomValue(isOnSharedScreenAtom),
    items.ready.length > 0,
    isPointedAt,
  );

  const playingId = items.nowPlaying?.id;
  const { places, added } = useKeptPlaces(items.ready.map(asRow), isPointedAt, rowIdentity(playingId));
  // The next press on a way to add more does no harm while nothing is presented.
  const isAddedLast = useKeptFact(isPresenting, isPointedAt);
  const listProps = { isHeld: isPointedAt, playingId };

  const select = (item: ReadyItem) => {
    closeSidePanel();
    if (!items.canPick(item)) return;
    const choose = () => {
      if (item.source === "webrtc") return selectBrowserFile(item.id);
      releaseOthers("buffered");
      void items.select(item);
    };
    if (!sharedStore.get(isReplaceableAtom) || sharedStore.get(isShownUnaskedAtom)) return choose();
    // As its row tells it from a namesake.
    const version = item.cut ?? (item.createdAt && formatDateTimeSlashed(item.createdAt));
    // Whoever only wants to check the next client's film would show it to this one.
    dialogs.open(DialogKind.Confirm, {
      title: `Show “${item.name}”${version ? ` (${version})` : ""} to everybody?`,
      body: "It replaces what you present.",
      confirmLabel: "Show",
      onConfirm: choose,
      dismissLabel: "Don't ask again during this presentation",
      onDismiss: () => sharedStore.set(isShownUnaskedAtom, true),
    });
  };

  const renderRow = ({ item }: { item: ReadyItem }) => {
    const isActive = !capture && isReadyItemId(item, items.selectedId);
    return (
      <Fragment key={item.id}>
        <ReadyToPresentRow
          item={item}
          active={isActive}
          onSelect={select}
          onRemove={() => (item.source === "webrtc" ? removeBrowserFile(item.id) : items.remove(item))}
          onRetry={items.retry}
          onAddExport={() => void pickFiles()}
          onBufferInstead={mayBuffer ? () => void bufferBrowserFile(item.id) : null}
        />
        {isActive && <NotesToggles className="px-1.5" />}
      </Fragment>
    );
  };

  const addedRows = isListed && (
    <KeptRows places={added} {...listProps}>
      {renderRow}
    </KeptRows>
  );

  return (
    <section aria-labelledby={id} className="-mx-1.5" {...pointer}>
      {/* With room for the note, which must not move the list. */}
      <header className="flex h-11 flex-col justify-center px-1.5">
        <div className="flex items-center gap-2">
          <StatusDot tone={isReady ? "success" : "off"} />
          <h3 id={id} className="text-body-sm font-semibold">
            {isReady ? "Ready to present" : "Present"}
          </h3>
          {mode === FileBufferMode.MEDIAPACKAGE && (
            <InfoTooltip label="Ready to present info" {...LIMIT_NOTE} />
          )}
        </div>
        {/* Before a film goes live, somebody is asked. */}
        <GoesLiveNote what={isShownUnasked ? undefined : "A screenshare"} />
      </header>
      {/* What was just picked appears also under the pointer, which is often there when a picker closes. */}
      <KeptHeight isHeld={isPointedAt} mayGrow={!isPresenting}>
        {capture && (
          <ReadyToPresentRow
            item={capture.row}
            active
            onSelect={() => {}}
            onRemove={() => cancelCapture(capture.pipeline)}
          />
        )}
      </KeptHeight>
      {request}
      {isListed && (
        <KeptRows places={places} {...listProps}>
          {renderRow}
        </KeptRows>
      )}
      {!isAddedLast && addedRows}
      {ADD_ENTRIES.map((Entry, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <Entry key={index} hasContent={hasContent} options={options} />
      ))}
      {isAddedLast && addedRows}
    </section>
  );
}
