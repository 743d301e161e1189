import { useEffect, useMemo, useRef, useState } from "react";
import { checkSession } from "../../account/checkSession";
import { endLivePublishes } from "../../analytics/mediaAnalytics";
import { combineEnds } from "../../lib/combineEnds";
import { Platform } from "../../platform/platform";
import { postToWindows } from "../../platform/windowChannel";
import { useWorkspaceSecuritySync } from "../../policy/useWorkspaceSecuritySync";
import { isAbort, isRefusedPick } from "../../publishing/screenPicker";
import {
  captureHasAudioAtom,
  captureLabelAtom,
  isScreensharingAtom,
  screensharePreviewStreamAtom,
} from "../../publishing/whip/screenshareState";
import { useWhipScreenshare } from "../../publishing/whip/useWhipScreenshare";
import {
  connectedSocket,
  getSocket,
  onEachConnection,
  onRefusal,
  renewWebSocket,
} from "../../realtime/socket";
import { isLossAcceptedAtom } from "../../stores/loss";
import { sharedStore } from "../../stores/sharedStore";
import {
  announceCaptureReady,
  announceCaptureReleased,
  onProtectionChanged,
  onPublishRequested,
  onStopRequested,
  PROTECTION_UNAVAILABLE_REASON,
  subscribeHandoff,
} from "./handoff";
import { askInMeeting, declineQuestion, openQuestion, takeRequest } from "./meetingQuestion";
import { answerPings } from "./popupDuplicates";
import type { ScreensharePopupParams } from "./popupWindow";
import { createPublishGate } from "./publishGate";
import { adoptProtection } from "./startPopup";

/** A meeting's page that is reloaded is back by then. */
export const POPUP_TEARDOWN_GRACE_MS = 10_000;

export function reportScreenshareError(error: unknown): void {
  if (!isAbort(error) && !isRefusedPick(error))
    console.error("[ScreensharePopup] The screenshare failed:", error);
}

/** Calls back when the person has signed out in another window of this browser. Returns the unsubscribe function. */
export function onSignedOut(listener: () => void): () => void {
  return onRefusal(async () => {
    const user = await checkSession().catch(() => undefined);
    // During a deployment, each new node can deny the session for a moment: a connection proves that it is there.
    if (user === null && !connectedSocket()) listener();
  });
}

// Asked at the event, which can come before the next render.
const isLive = () => sharedStore.get(isScreensharingAtom);
const hasCapture = () => sharedStore.get(screensharePreviewStreamAtom) !== null;

function announce(meetingId: string | undefined, restore?: true): void {
  if (!hasCapture()) return;
  const [label, hasAudio] = [sharedStore.get(captureLabelAtom), sharedStore.get(captureHasAudioAtom)];
  announceCaptureReady(label, meetingId, hasAudio, restore, openQuestion());
}

/** Captures and publishes for the meeting that opened this window, as that meeting tells it to. */
export function useDetachedShare(params: ScreensharePopupParams, isSignedIn: boolean) {
  const { meetingId } = params;
  const share = useWhipScreenshare();
  const { isStreaming, previewStream, prepare, publish, stop } = share;
  const security = useWorkspaceSecuritySync(isSignedIn);

  const gate = useMemo(
    () =>
      createPublishGate({
        hasCapture,
        publish,
        onFailure(error) {
          reportScreenshareError(error);
          // The meeting hears of the failure by the end of the capture.
          void stop().catch(reportScreenshareError);
        },
        refuse: () => announceCaptureReleased(meetingId, PROTECTION_UNAVAILABLE_REASON),
      }),
    [meetingId, publish, stop],
  );
  useEffect(() => gate.setSecurity(security), [gate, security]);

  const closeWindow = useClosing(params, stop);
  const [isOutdated, setOutdated] = useState(false);
  useEffect(() => {
    // What is live goes on; the next share needs a window with the new protection.
    if (isOutdated && !isStreaming) closeWindow();
  }, [isOutdated, isStreaming, closeWindow]);
  useEffect(() => {
    let closing: ReturnType<typeof setTimeout> | undefined;
    const cancelClosing = () => {
      clearTimeout(closing);
      closing = undefined;
    };
    return combineEnds(
      askInMeeting(meetingId, () => announce(meetingId, true)),
      onPublishRequested((request) => {
        if (request.protection) adoptProtection({ ...params, ...request.protection });
        takeRequest(request);
        gate.request();
        // The meeting may have missed it during an outage.
        if (openQuestion()) announce(meetingId, true);
      }, meetingId),
      onStopRequested(({ isDeclined }) => {
        gate.cancel();
        if (isDeclined && declineQuestion()) return;
        void stop().catch(reportScreenshareError);
      }, meetingId),
      onProtectionChanged(() => setOutdated(true), meetingId),
      subscribeHandoff(meetingId, {
        "call-ended": () => {
          // The page that comes back has not asked it.
          declineQuestion();
          closing ??= setTimeout(closeWindow, POPUP_TEARDOWN_GRACE_MS);
        },
        "meeting-alive": () => {
          cancelClosing();
          // After a reload, the meeting knows of no capture.
          announce(meetingId, true);
        },
      }),
      answerPings(params, { isLive, isClosing: () => closing !== undefined, close: closeWindow }),
      onEachConnection(() => getSocket()?.emit("register-screenshare-popup", { meetingId })),
      // The service frees the seat then, but nothing else would end the capture.
      onSignedOut(closeWindow),
      cancelClosing,
    );
  }, [params, meetingId, gate, stop, closeWindow]);

  useEffect(() => onEachConnection(() => announce(meetingId, true)), [meetingId]);
  const hadCapture = useRef(false);
  useEffect(() => {
    if (previewStream) announce(meetingId);
    else if (hadCapture.current && !isStreaming) announceCaptureReleased(meetingId);
    hadCapture.current = previewStream !== null;
  }, [previewStream, isStreaming, meetingId]);
  useEffect(() => postToWindows({ type: isStreaming ? "started" : "stopped" }), [isStreaming]);
  useEffect(() => {
    const leave = ({ type }: Event) => {
      if (isLive()) {
        // Before that, the person may still choose to stay.
        if (type === "pagehide") postToWindows({ type: "stopped" });
      } else if (hasCapture()) {
        announceCaptureReleased(meetingId);
        // The service drops an event that it reads together with the farewell of "pagehide". A closed connection sends none.
        renewWebSocket();
      }
    };
    const page = new AbortController();
    const { signal } = page;
    window.addEventListener("beforeunload", leave, { signal });
    // Once more, in case the page stayed and has connected again. Ahead of the listener that disconnects the socket.
    window.addEventListener("pagehide", leave, { signal, capture: true });
    return () => page.abort();
  }, [meetingId]);

  return {
    ...share,
    isProtectionUnknown: security === "failed",
    pick() {
      gate.cancel();
      void prepare().catch(reportScreenshareError);
    },
  };
}

/** Returns the function that ends the share and closes the window, once. */
function useClosing({ platform }: ScreensharePopupParams, stop: () => Promise<unknown>): () => void {
  const [closeWindow] = useState(() => {
    let isClosed = false;
    return async () => {
      if (isClosed) return;
      isClosed = true;
      sharedStore.set(isLossAcceptedAtom, true);
      endLivePublishes({ kinds: ["screenshare"], endReason: "unload", unloading: true });
      await stop().catch(reportScreenshareError);
      try {
        // Teams opened the window for a sign-in, and waits for its outcome.
        if (platform === Platform.TEAMS) (await import("../../platform/teamsSdk")).endPopup({});
      } catch (error) {
        console.warn("[ScreensharePopup] Teams was not told that the window closes:", error);
      }
      window.close();
    };
  });
  return closeWindow;
}
