import { useEffect, useRef } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { formatMbps } from "../../lib/formatters";
import { streamingStatusAtom } from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import type { Quality } from "../../stores/vocabulary";
import {
  currentFpsAtomRead,
  currentQualityAtomRead,
  currentResolutionAtomRead,
  hdrEnabledAtom,
  type StreamFps,
  type StreamResolution,
} from "../../streaming/store/streamingState";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { applyOutput } from "./applyOutput";
import {
  FIXED_SIZES,
  fpsClassOf,
  HDR_BITRATE_LABEL_FACTOR,
  presetBitrate,
  resolutionClassOf,
} from "./streamQuality";

/** What the choices mean for the engine's present source. */
function useChosenOutput() {
  const {
    sourceWidth = 0,
    sourceHeight = 0,
    sourceFps = 0,
  } = useAtomValue(streamingStatusAtom).source?.video ?? {};
  const resolution = useAtomValue(currentResolutionAtomRead);
  const fps = useAtomValue(currentFpsAtomRead);
  const quality = useAtomValue(currentQualityAtomRead);

  // The engine counts anew after each change of its source, and reports no rate meanwhile.
  const lastFps = useRef(0);
  if (sourceFps > 0) lastFps.current = sourceFps;
  const knownFps = lastFps.current;

  const resolutionClass = resolution === "source" ? resolutionClassOf(sourceWidth) : resolution;
  const fpsClass = fps === "source" ? fpsClassOf(knownFps) : fps;
  return { sourceWidth, sourceHeight, knownFps, resolution, fps, quality, resolutionClass, fpsClass };
}

/**
 * Applies the choices where they are in force, whether or not their controls are shown. A choice of "source" follows
 * each new source.
 */
export function useFollowSourceQuality(isEnabled: boolean): void {
  const { sourceWidth, sourceHeight, knownFps, resolution, fps, quality, resolutionClass, fpsClass } =
    useChosenOutput();
  const followedFps = fps === "source" ? knownFps : 0;
  const followedSize = resolution === "source" ? `${sourceWidth}x${sourceHeight}` : "";
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is pressed is applied by its own handler.
  useEffect(() => {
    const size =
      resolution === "source" ? { width: sourceWidth, height: sourceHeight } : FIXED_SIZES[resolution];
    const appliedFps = fps === "source" ? knownFps : fps;
    if (!isEnabled || !size.width) return;
    applyOutput({ ...size, fps: appliedFps, bitrate: presetBitrate(resolutionClass, fpsClass, quality) });
  }, [isEnabled, followedFps, followedSize]);
}

/** The chosen size, rate and quality, and what their controls do. */
export function useManualQuality() {
  const { sourceWidth, sourceHeight, knownFps, resolution, fps, quality, resolutionClass, fpsClass } =
    useChosenOutput();
  const isHdr = useAtomValue(hdrEnabledAtom);

  return {
    source: { width: sourceWidth, height: sourceHeight, fps: knownFps },
    resolution,
    fps,
    quality,

    /** What the button of a quality says. */
    bitrateLabel(of: Quality): string | undefined {
      const factor = isHdr ? HDR_BITRATE_LABEL_FACTOR : 1;
      return formatMbps(Math.round(presetBitrate(resolutionClass, fpsClass, of) * factor));
    },

    chooseResolution(choice: StreamResolution): void {
      const isSource = choice === "source";
      const size = isSource ? { width: sourceWidth, height: sourceHeight } : FIXED_SIZES[choice];
      const bitrate = presetBitrate(isSource ? resolutionClassOf(sourceWidth) : choice, fpsClass, quality);
      if (!applyOutput({ ...size, bitrate })) return;
      streamingStoreActions.setCurrentResolution(choice);
      mixpanelService.track(MixpanelEvent.DesktopSetResolution, { resolution: choice, ...size });
    },

    chooseFps(choice: StreamFps): void {
      const appliedFps = choice === "source" ? knownFps : choice;
      const bitrate = presetBitrate(resolutionClass, fpsClassOf(appliedFps), quality);
      if (!applyOutput({ fps: appliedFps, bitrate })) return;
      streamingStoreActions.setCurrentFps(choice);
      mixpanelService.track(MixpanelEvent.DesktopSetFps, { fps: choice, appliedFps });
    },

    chooseQuality(choice: Quality): void {
      const bitrate = presetBitrate(resolutionClass, fpsClass, choice);
      if (!applyOutput({ bitrate })) return;
      streamingStoreActions.setCurrentQuality(choice);
      mixpanelService.track(MixpanelEvent.DesktopSetBitRate, {
        bitRate: formatMbps(bitrate),
        quality: choice,
        bitrateBps: bitrate,
      });
    },
  };
}
