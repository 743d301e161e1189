import { MonitorUp } from "lucide-react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { isPublishingAtom } from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import { useTheme } from "../../stores/themeState";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { StatusDot } from "../../ui/StatusDot";
import { SelectedWindowRow } from "./SelectedWindowRow";
import { SourceOptionRow } from "./SourceOptionRow";
import { useSourceOptions } from "./useSourceOptions";

interface PresentSourcePanelProps {
  onPickWindow: () => void;
  onPickPremiere: () => void;
  onClearSource: () => void;
}

function titleOf(isPresenting: boolean, hasCapture: boolean, isReady: boolean): string {
  if (isPresenting) return hasCapture ? "Now playing" : "Presenting";
  return isReady ? "Ready to present" : "Present";
}

/** What is chosen, and what could be. */
export function PresentSourcePanel({ onPickWindow, onPickPremiere, onClearSource }: PresentSourcePanelProps) {
  const selected = useAtomValue(selectedSourceAtom);
  const isPresenting = useAtomValue(isPublishingAtom);
  const { theme } = useTheme();
  const { screenshare, premiere } = useSourceOptions();
  const hasCapture = selected?.type === "window";
  // A protection that was switched on since keeps the chosen window from being presented.
  const isReady = hasCapture && screenshare.status === "available";
  const isNothingOffered = screenshare.status === "hidden" && premiere.status === "hidden";

  return (
    <section aria-labelledby="sources" className="-mx-1.5">
      <header className="flex h-7 items-center gap-2 px-1.5">
        {!(isPresenting && hasCapture) && <StatusDot tone={isPresenting || isReady ? "success" : "off"} />}
        <h2 id="sources" className="text-body-sm font-semibold">
          {titleOf(isPresenting, hasCapture, isReady)}
        </h2>
      </header>
      {hasCapture && <SelectedWindowRow source={selected} onRemove={onClearSource} />}
      <SourceOptionRow
        state={screenshare}
        icon={<MonitorUp size={16} aria-hidden />}
        title={hasCapture ? "Add screenshare" : "Present your screen"}
        subtitle="Select any window or tab"
        onClick={() => {
          mixpanelService.track(MixpanelEvent.DesktopOpenScreenShareSelection);
          onPickWindow();
        }}
      />
      <SourceOptionRow
        state={premiere}
        icon={<img src={`/themed/${theme}/premiere-pro.svg`} alt="Premiere Pro" className="size-5" />}
        title="Present Premiere"
        subtitle="Select a Premiere project"
        isCurrent={selected?.type === "premiere"}
        onClick={onPickPremiere}
      />
      {isNothingOffered && !isPresenting && (
        <p className="px-1.5 text-body-sm text-ink-muted">
          Live windows can't be presented while your organization requires DRM.
        </p>
      )}
    </section>
  );
}
