import { useCallback, useEffect, useRef, useState } from "react";
import { bridgeEvents, DISPLAY_MEDIA_PICK_LIMIT_MS } from "../../../src/shared/bridgeRoutes";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { ENTIRE_SCREEN_LABEL } from "../../publishing/whip/screenshareState";
import { GoesLiveNote } from "../../sources/controls/GoesLiveNote";
import { mainWindowCollapsedAtom, shareAudioAtom } from "../../stores/consoleState";
import { sharedStore } from "../../stores/sharedStore";
import { Button } from "../../ui/Button";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../ui/Dialog";
import { Toggle } from "../../ui/Toggle";
import { bufferedScreenshareLabelAtom } from "../screenshare/pickScreenshare";
import { capturableWindows, type PickerEntry } from "./capturableWindows";
import { useListedSources } from "./useDesktopSources";
import { LoadingWindowsNote, MissingWindowNote, WindowGrid, WindowTile } from "./WindowTile";

type Answer = (sourceId: string | null, shareAudio: boolean) => void;

/** Mounted once: a page of this window that captures by itself is given what the user picks here. */
export function DisplayMediaPickDialog() {
  const [shownRequest, setShownRequest] = useState<number | null>(null);
  /** Each request is answered once; the desktop app gives up one that a later request has replaced. */
  const unanswered = useRef<number | null>(null);

  const answer = useCallback<Answer>((sourceId, shareAudio) => {
    const requestId = unanswered.current;
    if (requestId === null) return;
    unanswered.current = null;
    getDesktopBridge()?.selectDisplayMediaSource(sourceId, shareAudio, requestId);
    setShownRequest(null);
  }, []);

  useEffect(() => {
    const bridge = getDesktopBridge();
    if (!bridge) return;
    let limit: ReturnType<typeof setTimeout> | undefined;
    const ask = (_delivery: unknown, requestId: number) => {
      unanswered.current = requestId;
      // After that, a choice in the open dialog would do nothing.
      clearTimeout(limit);
      limit = setTimeout(answer, DISPLAY_MEDIA_PICK_LIMIT_MS, null, false);
      sharedStore.set(mainWindowCollapsedAtom, false);
      setShownRequest(requestId);
    };
    bridge.on(bridgeEvents.displayMediaPickRequest, ask);
    return () => {
      bridge.removeListener(bridgeEvents.displayMediaPickRequest, ask);
      clearTimeout(limit);
      answer(null, false);
    };
  }, [answer]);

  return shownRequest !== null && <Picker key={shownRequest} onAnswer={answer} />;
}

interface DisplayMediaSource {
  id: string;
  label: string;
  thumbnail: string | null;
  appName?: string;
  icon?: string | null;
  isClosed?: boolean;
}

/** Whole screens first, and numbered when there are several. */
function pickableSources(entries: readonly PickerEntry[]): DisplayMediaSource[] {
  const screens = entries.filter(({ id }) => id.startsWith("screen:"));
  return [
    ...screens.map(({ id, thumbnail, isClosed }, index) => ({
      id,
      isClosed,
      label: screens.length > 1 ? `${ENTIRE_SCREEN_LABEL} ${index + 1}` : ENTIRE_SCREEN_LABEL,
      thumbnail,
    })),
    ...capturableWindows(entries).map(({ title, ...window }) => ({ ...window, label: title })),
  ];
}

function Picker({ onAnswer }: { onAnswer: Answer }) {
  const sources = useListedSources();
  const [picked, setPicked] = useState<string | null>(null);
  // Counts with the pick: what is live meanwhile keeps its sound.
  const [isAudioShared, setAudioShared] = useState(() => sharedStore.get(shareAudioAtom));
  const pickable = pickableSources(sources ?? []);
  const source = pickable.find(({ id, isClosed }) => id === picked && !isClosed);

  function select({ id, appName, label, icon = null }: DisplayMediaSource) {
    sharedStore.set(bufferedScreenshareLabelAtom, {
      name: appName ?? label,
      appIcon: icon,
      isScreen: appName === undefined,
      ...(appName && { windowTitle: label }),
      isAudioShared,
    });
    onAnswer(id, isAudioShared);
  }

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onAnswer(null, false)}>
      <DialogContent aria-describedby={undefined} className="max-w-[600px]">
        <DialogHeader>
          <DialogTitle>Present your screen</DialogTitle>
        </DialogHeader>
        {!sources ? (
          <LoadingWindowsNote />
        ) : pickable.length > 0 ? (
          <WindowGrid>
            {pickable.map(({ id, ...source }) => (
              <WindowTile key={id} {...source} isChosen={picked === id} onClick={() => setPicked(id)} />
            ))}
          </WindowGrid>
        ) : (
          <p className="grid h-40 place-items-center text-ink-muted">No screens or windows available</p>
        )}
        <MissingWindowNote />
        <div className="flex items-center justify-between text-body-sm font-medium">
          <span>
            Share with system audio
            <span className="block text-body-xs font-normal text-ink-muted">
              Viewers hear all that this computer plays, your call included.
            </span>
          </span>
          <Toggle
            size="small"
            ariaLabel="Share with system audio"
            checked={isAudioShared}
            onChange={setAudioShared}
          />
        </div>
        <GoesLiveNote />
        <DialogFooter>
          <Button variant="outline" onClick={() => onAnswer(null, false)}>
            Cancel
          </Button>
          <Button disabled={!source} onClick={() => source && select(source)}>
            Select
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
