import { signInIntent } from "../../account/signInIntent";
import { hostCapabilities } from "../../platform/platform";
import { settings } from "../../platform/settings";
import { DrmUnsupportedScreen } from "../../playback/protected/DrmUnsupportedScreen";
import { type WatchBlock, watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { STREAM_REFUSALS } from "../../stores/streamRefusals";
import { StageNotice } from "../../ui/StageNotice";
import { getStreamBlockMessage } from "../../ui/streamBlockMessage";
import { useGuestSignIn } from "../session/useGuestSignIn";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import { useMeetingRoomLogout } from "../session/useMeetingRoomLogout";
import { watchAgain } from "./watchAgain";

/** Why the room on the stage may not be watched, and what would help. */
export function BlockScreen({ block: { reason, message } }: { block: WatchBlock }) {
  switch (reason) {
    case "guest_access":
    case "forensic_guest":
      return <GuestBlockedScreen reason={reason} message={message} />;
    case "drm_check_failed":
      return <DrmCheckFailedScreen message={message} />;
    case "hardware_drm_unsupported":
      // The frame of a meeting client refuses key systems that the device has.
      return hostCapabilities().isMeetingClient ? <DrmUnsupportedScreen /> : <HardwareDrmUnsupportedScreen />;
    default:
      return reason satisfies never;
  }
}

/** A workspace may also refuse an account, if that isn't signed in with its company's own sign-in. */
function useOtherSignIn(): () => Promise<void> {
  const { isGuest } = useMeetingIdentity();
  const signIn = useGuestSignIn();
  const { handleLogout } = useMeetingRoomLogout();
  if (isGuest) return signIn;
  return () => {
    signInIntent.note();
    // The sign-in page would lead whoever is signed in straight back.
    return handleLogout();
  };
}

const SSO_REQUIRED_TEXT =
  "Only people who sign in with their company's single sign-on can watch this. Ask the presenter.";

function GuestBlockedScreen({ reason, message }: Pick<WatchBlock, "reason" | "message">) {
  const signIn = useOtherSignIn();
  const { isGuest } = useMeetingIdentity();
  // The service's text asks them to sign in, as they have done.
  const needsSso = reason === "guest_access" && !isGuest;
  return (
    <StageNotice
      body={needsSso ? SSO_REQUIRED_TEXT : (message ?? STREAM_REFUSALS.guest_access_disabled.body)}
      action={{
        label: needsSso ? "Use another account" : "Sign in to your account",
        onClick: () => void signIn(),
      }}
    />
  );
}

function DrmCheckFailedScreen({ message }: { message?: string }) {
  const { title, body } = getStreamBlockMessage("drm_check_failed");
  const tryAgain = () => {
    sharedStore.set(watchBlockAtom, null);
    watchAgain();
  };
  return (
    <StageNotice
      role="alert"
      title={title}
      body={message || body}
      action={{ label: "Try again", onClick: tryAgain }}
    />
  );
}

const DRM_HELP_URL = settings.drmHelpUrl;

function HardwareDrmUnsupportedScreen() {
  const { body } = getStreamBlockMessage("hardware_drm_unsupported");
  const learnMore = () => window.open(DRM_HELP_URL, "_blank", "noopener,noreferrer");
  return (
    <StageNotice
      role="alert"
      icon={<img src="/themed/dark/tessavon-icon-logo.svg" alt="Tessavon" className="size-12" />}
      body={body}
      action={{ label: "Learn more", onClick: learnMore }}
    />
  );
}
