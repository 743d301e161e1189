import { type ReactNode, useEffect, useState } from "react";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { openExternally } from "../platform/openExternally";
import { detectPlatform } from "../platform/platform";
import { settings } from "../platform/settings";
import { EmailCodeFlow } from "./EmailCodeFlow";
import { EmailSignInForm } from "./EmailSignInForm";
import { OrSeparator } from "./OrSeparator";
import { ProviderButtons } from "./ProviderButtons";
import { SignInFrame } from "./SignInFrame";
import { useExistingSession } from "./useExistingSession";

function LegalLink({ url, children }: { url: string; children: ReactNode }) {
  if (!url) return children;
  return (
    <a
      href={url}
      className="text-ink underline underline-offset-2"
      onClick={(event) => {
        event.preventDefault();
        void openExternally(url, detectPlatform());
      }}
    >
      {children}
    </a>
  );
}

export function ProviderSignInScreen({ onLogin }: { onLogin: (connection: string) => Promise<void> }) {
  // An invitation's page names the address that was invited.
  const [email, setEmail] = useState(
    () => new URLSearchParams(window.location.hash.slice(1)).get("email") ?? "",
  );
  const [isCodeSent, setIsCodeSent] = useState(false);

  useExistingSession();
  useEffect(() => mixpanelService.track(MixpanelEvent.DesktopOpenLoginPage), []);

  if (isCodeSent) {
    return (
      <SignInFrame>
        <EmailCodeFlow initialEmail={email} onBack={() => setIsCodeSent(false)} />
      </SignInFrame>
    );
  }
  return (
    <SignInFrame>
      <h1 className="text-h2">Sign in to Tessavon</h1>
      <div className="flex flex-col gap-4">
        <ProviderButtons onChoose={(connection) => void onLogin(connection)} />
        <OrSeparator text="or" />
        <EmailSignInForm
          initialEmail={email}
          onSso={onLogin}
          onOtpSent={(sentTo) => {
            setEmail(sentTo);
            setIsCodeSent(true);
          }}
        />
      </div>
      <p className="text-body-xs text-ink-muted">
        By continuing, I acknowledge the <LegalLink url={settings.privacyPolicyUrl}>Privacy Policy</LegalLink>{" "}
        and agree to the <LegalLink url={settings.termsOfUseUrl}>Terms of Use</LegalLink>.
      </p>
    </SignInFrame>
  );
}
