import { FileBufferMode } from "../../policy/bufferModes";
import { forcedFileBufferModeAtom } from "../../policy/bufferState";
import { useFileBufferMode } from "../../policy/useBufferModes";
import { SecuritySection } from "../../sources/security/SecuritySection";
import { streamingStatusAtom } from "../../stores/activityState";
import { QUALITY_LIMITATION_NOTES } from "../../stores/qualityLimitation";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { isNativePublishActiveAtom } from "../../streaming/store/liveState";
import { useStreamingStoreActions } from "../../streaming/useStreaming";
import { Accordion, AccordionContent, AccordionItem, AccordionTrigger } from "../../ui/Accordion";
import { LearnMoreNote } from "../../ui/LearnMoreNote";
import { StatusDot } from "../../ui/StatusDot";
import { isQualityAutomaticAtom, isQualityChoiceOfferedAtom } from "./automaticQuality";
import { ManualQualitySettings } from "./ManualQualitySettings";
import { type Buffering, useBufferingState } from "./useBufferingState";

interface DeliveryStatus {
  label: string;
  tone: keyof typeof TEXT_COLORS;
  note: string;
}

const TEXT_COLORS = { success: "text-success", warning: "text-warning", danger: "text-danger" };

const SMOOTH: DeliveryStatus = {
  label: "Strong connection",
  tone: "success",
  note: "Your stream is running smoothly in real time.",
};

/** By the reason for which the encoder holds the quality back. */
const REALTIME_QUALITY_STATES: Readonly<Record<string, DeliveryStatus | undefined>> = {
  cpu: {
    label: "CPU issue",
    tone: "warning",
    note: QUALITY_LIMITATION_NOTES.cpu,
  },
  bandwidth: {
    label: "Network issue",
    tone: "danger",
    note: QUALITY_LIMITATION_NOTES.bandwidth,
  },
};

const BUFFERING_NOTES: Record<Buffering["phase"], string> = {
  uploading: "Your content is pre-loading and will be ready to present shortly",
  processing: "Your content is ready to present and will continue pre-loading in the background",
  failed: "Buffering failed — remove the file and try again from the panel",
};

const isBufferingBusyAtom = atom(
  (get) =>
    get(uploadQueueAtom).some(
      ({ status, uploadDeferred }) =>
        status === "uploading" || status === "processing" || (status === "queued" && !uploadDeferred),
    ) ||
    get(mediaPackageQueueAtom).some(({ status }) => ["claiming", "queued", "ingesting"].includes(status)),
);

/** How the presentation's delivery is doing, and the two switches that decide it. */
export function SmoothStreamingPanel({ className }: { className?: string }) {
  const { nextMode, setMode, bufferFiles } = useFileBufferMode();
  // While live the switch shows, and sets, the mode of the next presentation.
  const isRealTime = nextMode === FileBufferMode.MANUAL;
  const { bufferingPhase, bufferingPercent = 100 } = useBufferingState();
  const isEngineLive = useAtomValue(isNativePublishActiveAtom);
  const limitation = useAtomValue(streamingStatusAtom).publisherStats?.qualityLimitationReason;
  const isForced = useAtomValue(forcedFileBufferModeAtom) !== null;
  const isBusy = useAtomValue(isBufferingBusyAtom);
  const isAutomatic = useAtomValue(isQualityAutomaticAtom);
  const { setAutoDetectSettings } = useStreamingStoreActions();
  const isChoiceOffered = useAtomValue(isQualityChoiceOfferedAtom);

  return (
    <div className={className}>
      {bufferingPhase && (
        <StatusCard
          title="Buffering"
          label={bufferingPhase === "failed" ? "Failed" : `${bufferingPercent}%`}
          tone={bufferingPhase === "failed" ? "danger" : "success"}
          note={BUFFERING_NOTES[bufferingPhase]}
        />
      )}
      {isEngineLive && (
        <StatusCard title="Real-time stream" {...(REALTIME_QUALITY_STATES[limitation ?? ""] ?? SMOOTH)} />
      )}
      <Accordion type="single" collapsible>
        <AccordionItem value="advanced" className="border-b-0">
          <AccordionTrigger className="py-2 font-semibold">Advanced settings</AccordionTrigger>
          <AccordionContent className="text-ink">
            <SecuritySection
              title="Real-time streaming"
              checked={isRealTime}
              disabled={isForced || isBusy}
              onChange={(isOn) => (isOn ? setMode(FileBufferMode.MANUAL) : bufferFiles())}
            >
              {isBusy ? (
                <p className="mt-2 text-body-xs text-ink-muted">
                  Finish buffering or remove the file before switching to real-time.
                </p>
              ) : (
                <LearnMoreNote className="mt-2">
                  Real-time streaming sends content faster, but quality may be limited by firewalls or poor
                  connectivity.
                </LearnMoreNote>
              )}
            </SecuritySection>
            <SecuritySection
              title="Auto-detect best settings"
              checked={isAutomatic}
              disabled={!isChoiceOffered}
              onChange={setAutoDetectSettings}
            >
              <LearnMoreNote className="mt-2">
                Automatically sets presentation quality based on your video source and bandwidth. This option
                is for real-time streaming only.
              </LearnMoreNote>
              {!isAutomatic && (
                <div className="mt-3">
                  <ManualQualitySettings />
                </div>
              )}
            </SecuritySection>
          </AccordionContent>
        </AccordionItem>
      </Accordion>
    </div>
  );
}

function StatusCard({ title, label, tone, note }: DeliveryStatus & { title: string }) {
  return (
    <section aria-label={title} className="mb-2 border-b border-line pt-1 pb-4">
      <h2 className="flex min-h-6 items-center text-body-md font-semibold">{title}</h2>
      <p className="mt-2 flex items-center gap-2 text-body-sm">
        <span className="mr-auto text-ink-muted">Status</span>
        <StatusDot tone={tone} />
        <span className={`font-medium ${TEXT_COLORS[tone]}`}>{label}</span>
      </p>
      <p className="mt-2 text-body-xs text-ink-muted">{note}</p>
    </section>
  );
}
