import type { ReactNode } from "react";
import { nativeStreamAnalyticsProps } from "../../analytics/nativePublishProps";
import { fpsLabel, mediaResolutionLabel } from "../../media/info/mediaLabels";
import { mediaInfoFromNativeStatus } from "../../media/info/publisherMediaInfo";
import { streamingStatusAtom } from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import { Quality } from "../../stores/vocabulary";
import type { StreamFps } from "../../streaming/store/streamingState";
import { ChoiceGroup } from "../../ui/ChoiceGroup";
import { StreamInfoLines } from "./StreamInfoLines";
import { useManualQuality } from "./useManualQuality";

const QUALITY_LABELS: Record<Quality, string> = { low: "Low", medium: "Med", high: "High" };
const FPS_CHOICES: readonly StreamFps[] = ["source", 30, 60];

function Group({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <p className="mb-1.5 text-body-xs text-ink-muted">{label}</p>
      {children}
    </div>
  );
}

export function ManualQualitySettings() {
  const { source, ...manual } = useManualQuality();
  const mediaInfo = mediaInfoFromNativeStatus(useAtomValue(streamingStatusAtom), nativeStreamAnalyticsProps);
  const isSizeKnown = source.width > 0 && source.height > 0;

  return (
    <div className="flex flex-col gap-3">
      <StreamInfoLines {...mediaInfo} />
      <Group label="Resolution">
        <ChoiceGroup
          label="Resolution"
          className="grid-flow-row grid-cols-2"
          value={manual.resolution}
          onChange={manual.chooseResolution}
          choices={[
            {
              value: "source",
              label: "Source",
              detail: isSizeKnown && mediaResolutionLabel(source.width, source.height),
              disabled: !isSizeKnown,
            },
            { value: "720p", label: "720p" },
            { value: "1080p", label: "1080p" },
            { value: "4k", label: "4K" },
          ]}
        />
      </Group>
      <Group label="Frame Rate">
        <ChoiceGroup
          label="Frame Rate"
          value={String(manual.fps)}
          onChange={(value) => {
            const choice = FPS_CHOICES.find((fps) => String(fps) === value);
            if (choice) manual.chooseFps(choice);
          }}
          choices={FPS_CHOICES.map((fps) =>
            fps === "source"
              ? {
                  value: fps,
                  label: "Source",
                  detail: source.fps > 0 && fpsLabel(source.fps),
                  disabled: !isSizeKnown || source.fps === 0,
                }
              : { value: String(fps), label: `${fps}fps` },
          )}
        />
      </Group>
      <Group label="Bitrate">
        <ChoiceGroup
          label="Bitrate"
          value={manual.quality}
          onChange={manual.chooseQuality}
          choices={Object.values(Quality).map((quality) => ({
            value: quality,
            label: QUALITY_LABELS[quality],
            detail: manual.bitrateLabel(quality),
          }))}
        />
      </Group>
    </div>
  );
}
