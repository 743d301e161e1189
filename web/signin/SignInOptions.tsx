import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { AddZoomAppButton } from "../hosts/zoom/AddZoomAppButton";
import { detectPlatform, hostCapabilities } from "../platform/platform";
import { useTheme } from "../stores/themeState";
import { AuthConnection } from "../stores/vocabulary";
import { Button } from "../ui/Button";
import { ProviderLogo } from "../ui/ProviderLogo";
import { EmailSignInForm } from "./EmailSignInForm";
import { OrSeparator } from "./OrSeparator";
import { ProviderButtons } from "./ProviderButtons";
import { signInType } from "./signInType";

/** As Zoom reports its participant: app authorised, signed in to Zoom only, or not even that. */
export type ZoomUserStatus = "authorized" | "authenticated" | "unauthenticated";

export interface SignInHandlers {
  /** Starts the sign-in at a provider or at a company's own connection. */
  onLogin: (connection: string) => Promise<void>;
  onZoomLogin?: (status: ZoomUserStatus) => void;
  onTeamsSso?: () => void;
  isSubmitting?: boolean;
  zoomUserStatus?: ZoomUserStatus;
  hideZoomLogin?: boolean;
}

interface SignInOptionsProps extends SignInHandlers {
  onGuestContinue: () => void;
  onOtpSent: (email: string) => void;
  initialEmail?: string;
}

function trackStart(type: string, details: object = {}): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomStartLogin, {
    platform: detectPlatform(),
    type,
    ...details,
  });
}

function ZoomOption({ onZoomLogin, zoomUserStatus, hideZoomLogin, isSubmitting }: SignInHandlers) {
  const { theme } = useTheme();
  if (zoomUserStatus === "authenticated") {
    return (
      <>
        <p className="text-center">
          Click <b>Add</b> below to install the Quorvane plugin to Zoom
        </p>
        <AddZoomAppButton />
      </>
    );
  }
  if (hideZoomLogin || !onZoomLogin || zoomUserStatus !== "authorized") return null;
  return (
    <Button
      variant="outline"
      disabled={isSubmitting}
      onClick={() => {
        trackStart("zoom", { zoomUserStatus });
        onZoomLogin(zoomUserStatus);
      }}
    >
      <img src={`/themed/${theme}/zoom-logo.svg`} alt="" className="size-4" />
      Continue with Zoom
    </Button>
  );
}

function HostOptions(handlers: SignInHandlers) {
  const { onLogin, onTeamsSso, isSubmitting } = handlers;
  if (!hostCapabilities().offersProviders) return <ZoomOption {...handlers} />;
  if (onTeamsSso) {
    return (
      <Button
        variant="outline"
        disabled={isSubmitting}
        onClick={() => {
          trackStart("teams-sso");
          onTeamsSso();
        }}
      >
        <ProviderLogo provider={AuthConnection.MICROSOFT} />
        Continue with Teams
      </Button>
    );
  }
  return (
    <ProviderButtons
      disabled={isSubmitting}
      onChoose={(connection) => {
        trackStart(signInType(connection));
        void onLogin(connection);
      }}
    />
  );
}

export function SignInOptions({ onGuestContinue, onOtpSent, initialEmail, ...handlers }: SignInOptionsProps) {
  const { onLogin, isSubmitting } = handlers;
  return (
    <div className="flex flex-col gap-4">
      <Button variant="secondary" disabled={isSubmitting} onClick={onGuestContinue}>
        Continue as a guest
      </Button>
      <OrSeparator text="OR" />
      <HostOptions {...handlers} />
      <EmailSignInForm
        initialEmail={initialEmail}
        onSso={onLogin}
        onOtpSent={onOtpSent}
        disabled={isSubmitting}
      />
    </div>
  );
}
