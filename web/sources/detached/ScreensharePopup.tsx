import { ArrowRight, CircleAlert, MonitorUp } from "lucide-react";
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import {
  KEY_FRAME_OPTION_MISSING_TEXT,
  supportsKeyFrameEncodingOption,
} from "../../publishing/whip/keyFrames";
import { useWebSocket } from "../../realtime/socket";
import { useTheme } from "../../stores/themeState";
import { Button } from "../../ui/Button";
import { DialogManager } from "../../ui/DialogManager";
import { findOpenPopup } from "./popupDuplicates";
import { markScreensharePopup, type ScreensharePopupParams } from "./popupWindow";
import { adoptPopupParams, startPopup } from "./startPopup";
import { useDetachedShare } from "./useDetachedShare";

const DUPLICATE_COUNTDOWN_S = 5;

/** The small window in which a presenter picks what a meeting client could not capture. */
export default function ScreensharePopup() {
  const [params, setParams] = useState<ScreensharePopupParams | null>(null);
  const [isDuplicate, setDuplicate] = useState(false);
  const [isSignedIn, setSignedIn] = useState<boolean>();

  /** Read once: the URL then no longer holds the code. */
  const adopted = useRef<ScreensharePopupParams>(null);
  useLayoutEffect(() => {
    adopted.current ??= adoptPopupParams();
    setParams(adopted.current);
  }, []);
  useEffect(() => {
    if (!params) return;
    let isLeft = false;
    const makeWay = () => {
      // The meeting shall find the first window.
      markScreensharePopup(false);
      if (!isLeft) setDuplicate(true);
    };
    const start = async () => {
      if (await findOpenPopup(params, makeWay)) return makeWay();
      const isPresenter = await startPopup(params);
      if (!isLeft) setSignedIn(isPresenter);
    };
    start().catch((error: unknown) => console.error("[ScreensharePopup] The window did not start:", error));
    return () => {
      isLeft = true;
    };
  }, [params]);

  if (!params) return null;
  return (
    <main className="flex h-dvh flex-col gap-6 overflow-y-auto bg-panel p-6">
      <DialogManager />
      {isDuplicate ? (
        <DuplicateNotice />
      ) : isSignedIn === false ? (
        <Problem reason="This browser isn't signed in to the account that you use in your meeting" />
      ) : (
        <CaptureView params={params} isSignedIn={isSignedIn === true} />
      )}
    </main>
  );
}

function Problem({ reason }: { reason: string }) {
  return (
    <p role="alert" className="flex items-center gap-2 text-danger">
      <CircleAlert size={16} className="shrink-0" aria-hidden />
      {reason}, so this window can't present. Close it and try again.
    </p>
  );
}

function DuplicateNotice() {
  const [secondsLeft, setSecondsLeft] = useState(DUPLICATE_COUNTDOWN_S);
  useEffect(() => {
    if (secondsLeft === 0) return window.close();
    const timer = setTimeout(() => setSecondsLeft(secondsLeft - 1), 1_000);
    return () => clearTimeout(timer);
  }, [secondsLeft]);
  return (
    <section className="m-auto flex max-w-100 flex-col items-center gap-2 text-center">
      <h1 className="text-h2">Screenshare popup is already open in another tab</h1>
      <p className="mb-4 text-ink-muted">
        {secondsLeft > 0
          ? `Please switch to that tab. This page will close in ${secondsLeft}s`
          : "Please close this tab and switch to the original popup."}
      </p>
      <Button onClick={() => window.close()}>Close now</Button>
    </section>
  );
}

function CaptureView({ params, isSignedIn }: { params: ScreensharePopupParams; isSignedIn: boolean }) {
  const { isStreaming, isPublishing, previewStream, captureLabel, isProtectionUnknown, pick } =
    useDetachedShare(params, isSignedIn);
  // The meeting takes what was picked without a connection for an old capture, and keeps what is chosen there.
  const isWaiting = !useWebSocket(isSignedIn).isConnected || isPublishing;
  return (
    <>
      {isProtectionUnknown && <Problem reason="Couldn't load your organization's security settings" />}
      {isStreaming ? (
        <LiveView />
      ) : (
        <>
          <PopupHeader />
          {previewStream ? (
            <ReadyView stream={previewStream} label={captureLabel} isWaiting={isWaiting} onPick={pick} />
          ) : (
            <IdleView isWaiting={isWaiting} onPick={pick} />
          )}
        </>
      )}
    </>
  );
}

/** The first is white. */
const LOGOS = {
  dark: "/themed/dark/tessavon-icon-logo-dark-256.png",
  light: "/themed/light/tessavon-icon-logo.svg",
};

function PopupHeader() {
  return (
    <header className="flex items-center gap-3">
      <img src={LOGOS[useTheme().theme]} alt="" className="size-8" />
      <span className="flex flex-col">
        <span className="font-semibold">Quorvane</span>
        <span className="text-body-xs text-ink-muted">by Tessavon</span>
      </span>
    </header>
  );
}

const START_PRESENTING = <strong className="font-semibold text-ink">Start presenting</strong>;

interface PickProps {
  /** For the connection to the meeting, or for the start of the share. */
  isWaiting: boolean;
  onPick: () => void;
}

function IdleView({ isWaiting, onPick }: PickProps) {
  const isSupported = supportsKeyFrameEncodingOption();
  return (
    <section className="m-auto flex max-w-110 flex-col items-start gap-6">
      <h1 className="text-h1 text-balance">Start your 4K secure screenshare in 2 steps</h1>
      <ol className="flex flex-col gap-3 text-ink-muted">
        <Step number={1}>Select a tab, app window, or full desktop view to share</Step>
        <Step number={2}>Click {START_PRESENTING}</Step>
      </ol>
      <Button size="lg" disabled={!isSupported} loading={isSupported && isWaiting} onClick={onPick}>
        <MonitorUp size={16} aria-hidden />
        Select something to share
      </Button>
      <p className="-mt-4 text-body-sm text-ink-muted">
        {isSupported
          ? "While you present something else, what you select goes live at once."
          : KEY_FRAME_OPTION_MISSING_TEXT}
      </p>
    </section>
  );
}

function Step({ number, children }: { number: number; children: ReactNode }) {
  return (
    <li className="flex items-center gap-3">
      <span
        aria-hidden
        className="grid size-6 shrink-0 place-items-center rounded-full border border-line text-body-sm text-ink"
      >
        {number}
      </span>
      <span>{children}</span>
    </li>
  );
}

interface ReadyViewProps extends PickProps {
  stream: MediaStream;
  label: string | null;
}

function ReadyView({ stream, label, isWaiting, onPick }: ReadyViewProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    if (videoRef.current) videoRef.current.srcObject = stream;
  }, [stream]);
  return (
    <section className="flex min-h-0 flex-1 flex-col gap-3">
      <h1 className="sr-only">Ready to present</h1>
      <video
        ref={videoRef}
        aria-label="Preview"
        autoPlay
        muted
        playsInline
        className="min-h-0 w-full flex-1 bg-stage object-contain"
      />
      <div className="flex items-center gap-2">
        <MonitorUp size={16} aria-hidden />
        <span className="font-medium">Screenshare</span>
        <span className="text-ink-muted">{label}</span>
        <Button size="sm" variant="outline" className="ml-auto" loading={isWaiting} onClick={onPick}>
          Pick a different window
        </Button>
      </div>
      <p className="text-body-sm text-ink-muted">
        Ready when you are — press {START_PRESENTING} in your meeting to go live. You can keep this window in
        the background.
      </p>
    </section>
  );
}

function LiveView() {
  const { theme } = useTheme();
  return (
    <section className="m-auto flex max-w-100 flex-col items-center gap-6 text-center">
      <h1 className="sr-only">Your screen is live</h1>
      <span aria-hidden className="flex items-center gap-4 text-ink-muted">
        <MonitorUp size={40} />
        <ArrowRight size={24} />
        <img src={`/themed/${theme}/tessavon-icon-logo.svg`} alt="" className="size-10" />
      </span>
      <p>Your presentation is securely loaded in the Quorvane app. Please keep this window open.</p>
    </section>
  );
}
