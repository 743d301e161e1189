import { useEffect } from "react";
import { hostCapabilities } from "../../platform/platform";
import {
  drmActiveAtom,
  forensicActiveAtom,
  hardwareDrmActiveAtom,
  protectionSyncedAtom,
} from "../../policy/securityState";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import { onEachConnection } from "../../realtime/socket";
import { isOwnPresentationKnownAtom } from "../../stores/meetingRoomState";
import { isPickLiveAtom } from "../../stores/presentation";
import { atom, sharedStore, untilTrue } from "../../stores/sharedStore";
import { workspaceSwitchingAtom } from "../../stores/workspaceState";
import { restoreWatermark } from "../../streaming/setWatermark";
import { watermarkTextAtom } from "../../streaming/store/streamingState";
import { INTERRUPTION } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import {
  announceCallEnded,
  announceMeetingAlive,
  announceProtectionChanged,
  keepAnnouncingMeetingAlive,
  onDetachedCapture,
  PROTECTION_UNAVAILABLE_REASON,
  requestDetachedStop,
} from "../detached/handoff";
import {
  DETACHED_NOTICE,
  type DetachedCapture,
  detachedMeetingIdAtom,
  detachedQuestionAtom,
  isDetachedLiveAtom,
  isDetachedReleasedAtom,
  isDetachedStartingAtom,
  setDetachedCapture,
} from "../presenting/detachedPipeline";
import { appShareFailure, isSomethingChosenAtom, presentInstead } from "../presenting/presenting";
import { launched, registerLaunchedWindow, retireLaunchedWindow } from "./launchedWindow";

/** A page that is left has mostly gone by then. The window ends its share some seconds later. */
const STAYED_MS = 1_000;

/** Null until the workspace's rules are known: the first ones are no change. */
const protectionAtom = atom((get) =>
  get(protectionSyncedAtom)
    ? [get(drmActiveAtom), get(hardwareDrmActiveAtom), get(forensicActiveAtom)].join()
    : null,
);

/** Connects the meeting's page with the window that captures for it. Mounted as long as the page. */
export function useDetachedWindow(meetingId: string | undefined): void {
  useEffect(() => (meetingId ? followDetachedWindow(meetingId) : undefined), [meetingId]);
}

function followDetachedWindow(meetingId: string): () => void {
  const page = new AbortController();
  const { signal } = page;
  // Only meeting clients need the window. In a browser, this page can be the presenter's second view of the
  // meeting: closing it must not end the share.
  const { isMeetingClient } = hostCapabilities();
  const leave = () => {
    if (isMeetingClient) announceCallEnded(meetingId);
  };
  window.addEventListener("beforeunload", leave, { signal });
  // Whoever stays after the browser's question keeps the share.
  const stay = () => void setTimeout(() => signal.aborted || announceMeetingAlive(meetingId), STAYED_MS);
  window.addEventListener("beforeunload", stay, { signal });
  window.addEventListener("pagehide", leave, { signal });
  // From the browser's cache the page comes back as it was, and without a new connection.
  window.addEventListener("pageshow", ({ persisted }) => persisted && announceMeetingAlive(meetingId), {
    signal,
  });

  sharedStore.set(detachedMeetingIdAtom, meetingId);
  if (isMeetingClient) void restoreTextOfShare(signal);
  const openedWindows = watchProtection();
  const retireWindows = () => {
    openedWindows.noteChange();
    retireLaunchedWindow();
    // Also to a window that was opened before this page was reloaded, and to one that has yet to end its share.
    announceProtectionChanged(meetingId);
  };
  const ends = [
    keepAnnouncingMeetingAlive(meetingId),
    onEachConnection(registerLaunchedWindow),
    onDetachedCapture({
      meetingId,
      onReady(label, hasAudio, restore, { id, question }) {
        const capture = { label, hasAudio };
        if (openedWindows.isOutdated(id)) {
          announceProtectionChanged(meetingId);
          return;
        }
        if (question) sharedStore.set(detachedQuestionAtom, question);
        if (restore) {
          restoreCapture(capture);
          return;
        }
        setDetachedCapture(capture);
        const isOtherLive = sharedStore.get(isPickLiveAtom) && !sharedStore.get(isDetachedLiveAtom);
        streaming.releaseOthers("detached");
        if (isOtherLive) void presentInstead("detached", appShareFailure());
      },
      onReleased(reason) {
        const wasStarting = sharedStore.get(isDetachedStartingAtom);
        setDetachedCapture(null);
        if (reason === PROTECTION_UNAVAILABLE_REASON) {
          toast.error(
            "The screen share couldn't start",
            "Your organization's security settings couldn't be loaded. Close the screen share window and try again.",
            DETACHED_NOTICE,
          );
        } else if (wasStarting) {
          toast.error(
            "Buffered screenshare failed",
            "Could not start the stream. Pick the window again, then press Start presenting.",
            INTERRUPTION,
          );
        }
      },
    }),
    sharedStore.sub(isDetachedLiveAtom, () => {
      if (sharedStore.get(isDetachedLiveAtom)) setDetachedCapture(null);
    }),
    followProtection(retireWindows),
    // They would share for the former workspace. The page is reloaded in a moment, and wouldn't know that.
    sharedStore.sub(workspaceSwitchingAtom, retireWindows),
  ];
  return () => {
    page.abort();
    for (const end of ends) end();
    leave();
    void screensharePublisher.stop();
  };
}

/**
 * For a capture that the window had before an outage, or before this page was reloaded. It ends if this page has released
 * it since, which the window can have missed. If something else is chosen here, it is left to the person's other devices.
 */
function restoreCapture(capture: DetachedCapture): void {
  if (sharedStore.get(isDetachedReleasedAtom)) requestDetachedStop(sharedStore.get(detachedMeetingIdAtom));
  else if (!sharedStore.get(isSomethingChosenAtom)) setDetachedCapture(capture);
}

/** The window goes on sharing while this page is reloaded. */
async function restoreTextOfShare(signal: AbortSignal): Promise<void> {
  await untilTrue(isOwnPresentationKnownAtom, signal).catch(() => {});
  if (signal.aborted || !sharedStore.get(isDetachedLiveAtom)) return;
  if (!sharedStore.get(watermarkTextAtom)) restoreWatermark();
}

/**
 * Notices the windows that were opened before the protection changed, and would still share as they were told then. One
 * that had no connection at that time never heard of the change.
 */
function watchProtection() {
  /** By the token that begins the ids of a window's messages. */
  const outdated = new Map<string, boolean>();
  return {
    isOutdated(messageId: string): boolean {
      const [sender = ""] = messageId.split("-");
      const isOutdated = outdated.get(sender) ?? launched.state === "outdated";
      outdated.set(sender, isOutdated);
      return isOutdated;
    },
    noteChange(): void {
      for (const sender of outdated.keys()) outdated.set(sender, true);
    },
  };
}

function followProtection(onChange: () => void): () => void {
  let known = sharedStore.get(protectionAtom);
  return sharedStore.sub(protectionAtom, () => {
    const protection = sharedStore.get(protectionAtom);
    if (protection === null || protection === known) return;
    const isFirst = known === null;
    known = protection;
    if (!isFirst) onChange();
  });
}
