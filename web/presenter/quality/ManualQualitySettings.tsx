import { nativeStreamAnalyticsProps } from "../../analytics/nativePublishProps";
import { fpsLabel, mediaResolutionLabel } from "../../media/info/mediaLabels";
import { mediaInfoFromNativeStatus } from "../../media/info/publisherMediaInfo";
import { streamingStatusAtom } from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import { Quality } from "../../stores/vocabulary";
import { QualityOptionButton, QualityOptions } from "./QualityOptionButton";
import { StreamInfoLines } from "./StreamInfoLines";
import { useManualQuality } from "./useManualQuality";

const QUALITY_LABELS: Record<Quality, string> = { low: "Low", medium: "Med", high: "High" };

export function ManualQualitySettings() {
  const { source, ...manual } = useManualQuality();
  const mediaInfo = mediaInfoFromNativeStatus(useAtomValue(streamingStatusAtom), nativeStreamAnalyticsProps);
  const isSizeKnown = source.width > 0 && source.height > 0;

  return (
    <div className="flex flex-col gap-3">
      <StreamInfoLines {...mediaInfo} />
      <QualityOptions label="Resolution" className="grid-flow-row grid-cols-2">
        <QualityOptionButton
          active={manual.resolution === "source"}
          disabled={!isSizeKnown}
          onClick={() => manual.chooseResolution("source")}
        >
          Source
          {isSizeKnown && <small>{mediaResolutionLabel(source.width, source.height)}</small>}
        </QualityOptionButton>
        {(["720p", "1080p", "4k"] as const).map((resolution) => (
          <QualityOptionButton
            key={resolution}
            active={manual.resolution === resolution}
            onClick={() => manual.chooseResolution(resolution)}
          >
            {resolution === "4k" ? "4K" : resolution}
          </QualityOptionButton>
        ))}
      </QualityOptions>
      <QualityOptions label="Frame Rate">
        <QualityOptionButton
          active={manual.fps === "source"}
          disabled={!isSizeKnown || source.fps === 0}
          onClick={() => manual.chooseFps("source")}
        >
          Source
          {source.fps > 0 && <small>{fpsLabel(source.fps)}</small>}
        </QualityOptionButton>
        {([30, 60] as const).map((fps) => (
          <QualityOptionButton key={fps} active={manual.fps === fps} onClick={() => manual.chooseFps(fps)}>
            {`${fps}fps`}
          </QualityOptionButton>
        ))}
      </QualityOptions>
      <QualityOptions label="Bitrate">
        {Object.values(Quality).map((quality) => (
          <QualityOptionButton
            key={quality}
            active={manual.quality === quality}
            onClick={() => manual.chooseQuality(quality)}
          >
            {QUALITY_LABELS[quality]}
            <small>{manual.bitrateLabel(quality)}</small>
          </QualityOptionButton>
        ))}
      </QualityOptions>
    </div>
  );
}
