import { useNavigate } from "react-router";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { Button } from "../../ui/Button";
import { ThemeMenu } from "../../ui/ThemeMenu";
import { BetaAgreementText } from "./BetaAgreementText";
import { useBetaAgreement } from "./useBetaAgreement";

export default function BetaAgreementPage() {
  const navigate = useNavigate();
  const { acceptAgreement } = useBetaAgreement();

  function accept() {
    mixpanelService.track(MixpanelEvent.DesktopBetaAgreementAccept);
    acceptAgreement();
    void navigate("/desktop");
  }

  function exit() {
    mixpanelService.track(MixpanelEvent.DesktopBetaAgreementDecline);
    const bridge = getDesktopBridge();
    if (bridge?.quit) bridge.quit();
    else window.close();
  }

  return (
    <main className="relative mx-auto flex h-screen max-w-[760px] flex-col gap-4 px-6 pt-14 pb-6">
      {/* On Windows the system's buttons lie in the corner. */}
      <ThemeMenu className="absolute top-[calc(env(titlebar-area-height,0px)+12px)] right-3" />
      <header className="flex flex-col gap-2 text-center">
        <h1 className="text-h1">Beta Agreement</h1>
        <p className="text-body-md text-balance text-ink-muted">
          You are about to use a test version of Tessavon Quorvane. Please read the agreement and accept it to
          go on.
        </p>
      </header>
      <section
        aria-label="Agreement text"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls only what has the focus
        tabIndex={0}
        className="min-h-0 flex-1 overflow-y-auto rounded-lg border border-line px-6 py-5"
      >
        <BetaAgreementText />
      </section>
      <footer className="grid grid-cols-2 gap-2">
        <Button variant="outline" onClick={exit}>
          Exit
        </Button>
        <Button onClick={accept}>Accept</Button>
      </footer>
    </main>
  );
}
