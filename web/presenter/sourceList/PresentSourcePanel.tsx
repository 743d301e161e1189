import { type ComponentType, type ReactNode, useEffect, useId } from "react";
import { mediaPackageSyncingAtom } from "../../ingest/channel/queue/mediaPackageState";
import { isChannelModeAtom } from "../../policy/bufferState";
import { forensicActiveAtom } from "../../policy/securityState";
import { useMediaPackageChannelRefresh } from "../../sources/channels/useMediaPackageChannelRefresh";
import { useAllPreparedFiles } from "../../sources/cloud/preparation/preparedFiles";
import { GoesLiveNote } from "../../sources/controls/GoesLiveNote";
import { InlineLocalFileList } from "../../sources/files/InlineLocalFileList";
import { localFileRowsAtom } from "../../sources/files/localFileRows";
import {
  isLoadingLocalFilesAtom,
  readyLocalFilesAtom,
  selectedLocalAssetIdAtom,
} from "../../sources/files/storedLocalFiles";
import { usePreparedLocalFiles } from "../../sources/files/usePreparedLocalFiles";
import { NotesToggles } from "../../sources/notes/NotesToggles";
import { rowIdentity } from "../../sources/rows/KeptRows";
import { LIMIT_NOTE } from "../../sources/rows/SourceLimitRow";
import { useSeenList } from "../../sources/rows/useSeenList";
import { isPresentationShownAtom, shownSourceAtom } from "../../stores/presentation";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { DamType, type SourceType } from "../../stores/vocabulary";
import { selectionObstacleAtom } from "../../streaming/protectionBlock";
import { tellWatermarkGone } from "../../streaming/setWatermark";
import { deselectSource } from "../../streaming/sources";
import { watermarkTextAtom } from "../../streaming/store/streamingState";
import { useStreamingActions } from "../../streaming/useStreaming";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { InfoTooltip } from "../../ui/InfoTooltip";
import { KeptHeight, placeOf, useKeptFact, useKeptPlaces } from "../../ui/keptPlaces";
import { StatusDot } from "../../ui/StatusDot";
import { usePointedAt } from "../../ui/usePointedAt";
import type { SourceSelect } from "../picker/selectCapture";
import { AddSourceRows } from "./AddSourceRows";
import { type ChannelFileRow, channelFileRowsAtom, hasChannelFilesAtom } from "./channelFileRows";
import { isListSeenAtom } from "./consoleSeen";
import { MediaPackageFileList } from "./MediaPackageFileList";
import { SelectedCaptureRow } from "./SelectedCaptureRow";
import { SelectedFileRow } from "./SelectedFileRow";
import type { SelectedRowProps } from "./SelectedRow";
import { SelectedSceneRow } from "./SelectedSceneRow";

/** How each kind of source shows that it is selected. */
const SELECTED_ROWS: Record<SourceType, ComponentType<SelectedRowProps> | null> = {
  screenshare: SelectedCaptureRow,
  window: SelectedCaptureRow,
  screen: SelectedCaptureRow,
  file: SelectedFileRow,
  dam: SelectedFileRow,
  miris: SelectedSceneRow,
  // No row: the entry "Present Premiere" itself shows that it is selected.
  premiere: null,
};

const hasFilesAtom = atom((get) =>
  get(isChannelModeAtom) ? get(hasChannelFilesAtom) : get(localFileRowsAtom).length > 0,
);
const fileRowsAtom = atom((get): ChannelFileRow[] =>
  get(get(isChannelModeAtom) ? channelFileRowsAtom : localFileRowsAtom),
);
/** Some file could carry the chosen protection, though it may still be buffering. */
const hasPresentableFileAtom = atom((get) => get(fileRowsAtom).some(({ item }) => !item.disabledReason));

/** What is presented, what is ready, and the ways to add more. */
export function PresentSourcePanel({ onSourceSelect }: { onSourceSelect: SourceSelect }) {
  const { clearSource } = useStreamingActions();
  const shown = useAtomValue(shownSourceAtom);
  const isPresenting = useAtomValue(isPresentationShownAtom);
  const isChannelMode = useAtomValue(isChannelModeAtom);
  const FileList = isChannelMode ? MediaPackageFileList : InlineLocalFileList;
  const isForensic = useAtomValue(forensicActiveAtom);
  const hasFiles = useAtomValue(hasFilesAtom);
  const files = useAtomValue(fileRowsAtom);
  const current = files.filter(({ isCurrent }) => isCurrent);
  const isListed = current.length > 0;
  const hasPresentableFile = useAtomValue(hasPresentableFileAtom);
  const obstacle = useAtomValue(selectionObstacleAtom);
  useMediaPackageChannelRefresh(isChannelMode);
  useWithdrawBufferedFileUnderForensic(isPresenting);

  const Row = shown && !isListed ? SELECTED_ROWS[shown.type] : undefined;
  const selectedRow = shown && Row && (
    <Row
      source={shown}
      // The running presentation keeps the protection that it began with.
      obstacle={isPresenting ? undefined : obstacle}
      onClearSource={() => (isPresenting ? askToRemoveShown(clearSource) : void removeShown(clearSource))}
    />
  );
  const { isPointedAt, pointer } = usePointedAt();
  const hasApart = isPresenting && (isListed || Boolean(selectedRow));
  // What goes live moves up only when nobody points at the list.
  const isApart = useKeptFact(hasApart, isPointedAt) && hasApart;
  const playingId = current[0]?.item.id;
  const { places, added } = useKeptPlaces(
    isApart ? files.filter(({ isCurrent }) => !isCurrent) : files,
    isPointedAt,
    rowIdentity(isPresenting ? playingId : undefined),
  );
  const listProps = { isHeld: isPointedAt, playingId };
  const { hasReadyFiles } = usePreparedLocalFiles(!isChannelMode && !isForensic);
  const hasContent = hasFiles || hasReadyFiles || Boolean(selectedRow);
  const addRows = <AddSourceRows hasContent={hasContent} onSourceSelect={onSourceSelect} />;
  const { isListed: areFilmsListed, request } = useSeenList(
    useAtomValue(isListSeenAtom),
    hasFiles,
    isPointedAt,
  );
  const rows = areFilmsListed && <FileList places={places} {...listProps} />;
  const addedRows = areFilmsListed && <FileList places={added} {...listProps} />;

  if (isApart) {
    return (
      <>
        <KeptHeight isHeld={isPointedAt}>
          <SourceSection title="Now playing">
            {selectedRow || <FileList places={current.map(placeOf)} {...listProps} />}
            <NotesToggles className="px-1.5" />
          </SourceSection>
        </KeptHeight>
        <SourceSection
          title="Ready to present"
          isReady={places.length > 0}
          className="mt-2"
          pointer={pointer}
        >
          {request}
          {rows}
          {places.length === 0 && (
            <NoOtherVideosNote isChannelMode={isChannelMode} hasNew={added.length > 0} />
          )}
          {addRows}
          {addedRows}
        </SourceSection>
      </>
    );
  }
  const isReady = hasPresentableFile || (Boolean(selectedRow) && !obstacle);
  return (
    <SourceSection
      title={hasApart ? "Presenting" : isReady ? "Ready to present" : "Present"}
      isReady={hasApart || isReady}
      pointer={pointer}
    >
      {/* What was just picked appears also under the pointer, which is often there when a picker closes. */}
      <KeptHeight isHeld={isPointedAt} mayGrow={!isPresenting}>
        {selectedRow}
        {selectedRow && <NotesToggles className="px-1.5" />}
        {files.length === 0 && <LoadingFilesNote isChannelMode={isChannelMode} hasFiles={hasFiles} />}
      </KeptHeight>
      {request}
      {rows}
      {/* Above the ways to add more, whose next press does no harm while nothing is presented. */}
      {addedRows}
      {addRows}
    </SourceSection>
  );
}

/** While something is presented. */
function NoOtherVideosNote({ isChannelMode, hasNew }: { isChannelMode: boolean; hasNew: boolean }) {
  const isLoading = useAtomValue(isChannelMode ? mediaPackageSyncingAtom : isLoadingLocalFilesAtom);
  // A provider's panel lists them beside it.
  const cloud = useAllPreparedFiles();
  // They can't carry this watermark, and come back without it.
  const areStoredHidden = useAtomValue(forensicActiveAtom);
  const hasStored = useAtomValue(readyLocalFilesAtom).length > 0;
  const hasOthers = hasNew || (areStoredHidden && hasStored) || cloud.isLoading || cloud.files.length > 0;
  return (
    // It keeps its height, or the rows below would move under the pointer.
    <p className={`px-1.5 py-2 text-body-sm text-ink-muted ${hasOthers ? "invisible" : ""}`}>
      {isLoading ? "Loading files..." : "No other videos yet"}
    </p>
  );
}

function LoadingFilesNote({ isChannelMode, hasFiles }: { isChannelMode: boolean; hasFiles: boolean }) {
  const isLoadingChannels = useAtomValue(mediaPackageSyncingAtom);
  const isLoadingFiles = useAtomValue(isLoadingLocalFilesAtom);
  const text = isChannelMode
    ? hasFiles && (isLoadingChannels ? "Loading videos..." : "No videos yet")
    : isLoadingFiles && "Loading files...";
  return text && <p className="px-1.5 py-2 text-body-sm text-ink-muted">{text}</p>;
}

interface SourceSectionProps {
  title: string;
  /** Given, the heading is that of a list to choose from: with a status dot and the notes on it. */
  isReady?: boolean;
  className?: string;
  pointer?: ReturnType<typeof usePointedAt>["pointer"];
  children: ReactNode;
}

function SourceSection({ title, isReady, className = "", pointer, children }: SourceSectionProps) {
  const id = useId();
  return (
    <section aria-labelledby={id} className={`-mx-1.5 ${className}`} {...pointer}>
      {/* With room for the note, which must not move the list. */}
      <header className={`flex flex-col justify-center px-1.5 ${isReady === undefined ? "h-7" : "h-11"}`}>
        <div className="flex items-center gap-2">
          {isReady !== undefined && <StatusDot tone={isReady ? "success" : "off"} />}
          <h2 id={id} className="text-body-sm font-semibold">
            {title}
          </h2>
          {isReady !== undefined && <InfoTooltip label="Ready to present info" {...LIMIT_NOTE} />}
        </div>
        {isReady !== undefined && <GoesLiveNote />}
      </header>
      {children}
    </section>
  );
}

/** A buffered file cannot carry the forensic watermark. */
function useWithdrawBufferedFileUnderForensic(isPresenting: boolean): void {
  const selectedLocalDam = useAtomValue(selectedLocalAssetIdAtom) !== null;
  const isWithdrawn = useAtomValue(forensicActiveAtom) && selectedLocalDam && !isPresenting;
  useEffect(() => {
    if (isWithdrawn) deselectSource(({ damFile }) => damFile?.damType === DamType.LOCAL);
  }, [isWithdrawn]);
}

type ClearSource = () => Promise<void>;

/** One slip would take it off the air. */
const askToRemoveShown = (clearSource: ClearSource) =>
  dialogs.open(DialogKind.Confirm, {
    title: "Stop presenting?",
    body: "Viewers see this now. Removing it ends the presentation.",
    confirmLabel: "Stop and remove",
    variant: "destructive",
    onConfirm: () => removeShown(clearSource),
  });

async function removeShown(clearSource: ClearSource): Promise<void> {
  const hadWatermark = sharedStore.get(watermarkTextAtom).trim() !== "";
  await clearSource();
  if (hadWatermark) tellWatermarkGone();
}
