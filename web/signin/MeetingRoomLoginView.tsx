import { useCallback, useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { signInIntent } from "../account/signInIntent";
import { hasJustSignedOut, ZOOM_LOGGED_OUT_KEY } from "../account/signOutDestination";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { zoomUserContextAtom } from "../hosts/zoom/zoomState";
import { tabStorage } from "../platform/browserStorage";
import { DeviceType, detectPlatform, getDeviceType, hostCapabilities } from "../platform/platform";
import { useAtomValue } from "../stores/sharedStore";
import { LoadingView } from "../ui/LoadingView";
import { EmailCodeFlow } from "./EmailCodeFlow";
import { GuestJoinForm } from "./GuestJoinForm";
import { joinAs } from "./guestIdentity";
import { requestedReturnPath } from "./returnPath";
import { SignInFrame } from "./SignInFrame";
import { type SignInHandlers, SignInOptions } from "./SignInOptions";
import { useExistingSession } from "./useExistingSession";

interface MeetingRoomLoginViewProps extends SignInHandlers {
  /** The person as the meeting client knows them. */
  platformUserInfo?: { id: string; name: string };
}

type Step = { shows: "options"; email?: string } | { shows: "guest-form" } | { shows: "code"; email: string };

/** Sign-in for a meeting: as a guest, through the meeting client, a provider or an e-mail code. */
export function MeetingRoomLoginView({ platformUserInfo, ...given }: MeetingRoomLoginViewProps) {
  // Without the host's own page, as Zoom has told it.
  const handlers = { zoomUserStatus: useAtomValue(zoomUserContextAtom)?.status, ...given };
  const navigate = useNavigate();
  const platform = detectPlatform();
  const isSmallDevice = getDeviceType() !== DeviceType.DESKTOP;
  const [joinsByItself] = useState(
    () =>
      !signInIntent.isNoted() &&
      (isSmallDevice ||
        (hostCapabilities().signsInByItself &&
          !hasJustSignedOut() &&
          handlers.zoomUserStatus === "unauthenticated")),
  );
  const isSessionAwaited = useExistingSession();
  const hasJoined = useRef(false);
  const [isWaiting, setIsWaiting] = useState(joinsByItself);
  const [step, setStep] = useState<Step>({ shows: "options" });

  useEffect(() => mixpanelService.track(MixpanelEvent.MeetingRoomOpenLoginPage, { platform }), [platform]);

  const continueAsGuest = useCallback(async () => {
    tabStorage.write(ZOOM_LOGGED_OUT_KEY, null);
    signInIntent.forget();
    // A client that does not know its participant leaves the name to the form.
    if (!platformUserInfo?.id) {
      setStep({ shows: "guest-form" });
      return;
    }
    await joinAs({ id: platformUserInfo.id, name: platformUserInfo.name });
    const target = requestedReturnPath();
    if (target || !hostCapabilities().signsInByItself) await navigate(target ?? "/", { replace: true });
  }, [platformUserInfo, navigate]);

  // A guest's form makes nobody a guest yet.
  const mustWait = isSessionAwaited && Boolean(platformUserInfo?.id);
  useEffect(() => {
    if (!joinsByItself || mustWait || hasJoined.current) return;
    hasJoined.current = true;
    void continueAsGuest().finally(() => setIsWaiting(false));
  }, [joinsByItself, mustWait, continueAsGuest]);

  if (isWaiting) return <LoadingView />;
  const showOptions = () => setStep({ shows: "options" });
  return (
    <SignInFrame>
      {step.shows === "options" && (
        <>
          <p className="text-balance text-body-lg">Sign in to access all features or continue as a guest</p>
          <SignInOptions
            {...handlers}
            initialEmail={step.email}
            onGuestContinue={() => void continueAsGuest()}
            onOtpSent={(email) => setStep({ shows: "code", email })}
          />
        </>
      )}
      {step.shows === "guest-form" && <GuestJoinForm onBack={showOptions} />}
      {step.shows === "code" && (
        <EmailCodeFlow
          initialEmail={step.email}
          onBack={() => setStep({ shows: "options", email: step.email })}
        />
      )}
    </SignInFrame>
  );
}
