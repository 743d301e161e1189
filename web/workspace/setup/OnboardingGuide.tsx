import { ArrowRight } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { useNavigate } from "react-router";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { useTheme } from "../../stores/themeState";
import { Button } from "../../ui/Button";
import { ThemeMenu } from "../../ui/ThemeMenu";
import { Emphasis } from "../common/instructions";

const ONBOARDING_STEPS: readonly { title: string; description: ReactNode }[] = [
  {
    title: "Download and install\nthe app",
    description:
      "Quorvane requires an application to connect directly to Zoom and Microsoft Teams. Only the person presenting needs to install the app—your team just joins as usual.",
  },
  {
    title: "Connect to a Zoom or Teams meeting",
    description: (
      <>
        From your Zoom or Microsoft Teams meeting, enable the Quorvane plugin. Then open the Quorvane app, and
        sign in as you are in the meeting. It connects to that meeting by itself.
      </>
    ),
  },
  {
    title: "Select a video or app window to share",
    description:
      "Share any video file or choose from 100+ supported apps. Your media will load into the preview window, and playback settings will auto-select based on source and network conditions.",
  },
  {
    title: "Adjust settings and\nstart presenting",
    description: (
      <>
        You have the option to manually set the resolution, frame rate, or bit rate, as well as apply
        watermarking for extra security. When you're ready to go, click <Emphasis>Start presenting</Emphasis>.
      </>
    ),
  },
];

export default function OnboardingGuide() {
  const navigate = useNavigate();
  const { theme } = useTheme();
  useEffect(() => void mixpanelService.track(MixpanelEvent.OnboardingPageView), []);

  function goToDashboard() {
    mixpanelService.track(MixpanelEvent.OnboardingGoToDashboard);
    void navigate("/home");
  }

  return (
    <div className="mx-auto flex min-h-full max-w-[1248px] flex-col px-4 sm:px-6">
      <header className="flex h-18 shrink-0 items-center justify-between">
        <img src={`/themed/${theme}/tessavon-full-logo.svg`} alt="Tessavon Quorvane" className="h-8" />
        <ThemeMenu />
      </header>
      <main className="my-auto flex flex-col items-center gap-10 pt-6 pb-24">
        <h1 className="text-center text-h1 text-balance sm:text-heading">
          All set! Here's how to get started with Quorvane.
        </h1>
        <ol className="grid gap-4 sm:grid-cols-2 lg:grid-cols-4">
          {ONBOARDING_STEPS.map(({ title, description }, index) => (
            <li key={title} className="flex flex-col gap-2 rounded-lg border border-line p-6">
              <span className="mb-3 grid size-8 place-items-center rounded-full bg-control font-semibold">
                {index + 1}
              </span>
              <h2 className="text-h3 whitespace-pre-line lg:min-h-12">{title}</h2>
              <p className="text-ink-muted">{description}</p>
            </li>
          ))}
        </ol>
        <Button variant="outline" onClick={goToDashboard}>
          Go to your dashboard
          <ArrowRight size={16} />
        </Button>
      </main>
    </div>
  );
}
