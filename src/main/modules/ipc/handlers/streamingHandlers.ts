import { createLogger } from "../../core/logging";
import { getNativeAddon } from "../../native/addonLoader";
import { CaptureControl } from "../../streaming/captureControl";
import { ScreenshareBitrate } from "../../streaming/screenshareBitrate";
import { SourceAnnouncer } from "../../streaming/sourceAnnouncer";
import { SourceSelection } from "../../streaming/sourceSelection";
import { handleRequests } from "../bridgeHandlers";
import { isTrustedSender } from "../trustedSender";
import { forcePublisherKeyframe } from "./janusHandlers";

const log = createLogger("StreamingHandlers");

export function registerStreamingHandlers() {
  const control = new CaptureControl(getNativeAddon);
  const bitrate = new ScreenshareBitrate(getNativeAddon);
  const sources = new SourceSelection({
    getEngine: getNativeAddon,
    announcer: new SourceAnnouncer(getNativeAddon),
    bitrate,
    forcePublisherKeyframe,
  });

  const requests = handleRequests({
    "streaming.initialize": (_event, config) => control.handleStreamingInitialize(config),
    "streaming.updateConfig": (_event, config) => {
      log.debug("Streaming configuration update:", config);
      return { success: true };
    },
    "streaming.start": () => control.handleStreamingStart(),
    "streaming.stop": () => control.handleStreamingStop(),
    "streaming.getStatus": () => control.handleStreamingGetStatus(),
    "streaming.checkBlockedProcesses": () => control.handleCheckBlockedProcesses(),
    "streaming.pausePlayback": () => control.playback("pausePlayback"),
    "streaming.resumePlayback": () => control.playback("resumePlayback"),
    "streaming.seekTo": (_event, timeInSeconds) => control.playback("seekTo", { timeInSeconds }),
    "streaming.setLoop": (_event, loop) => control.playback("setLoop", { loop }),
    "streaming.stepForward": () => control.stepFrame("stepForward"),
    "streaming.stepBackward": () => control.stepFrame("stepBackward"),
    "streaming.setVideoFPS": (_event, fps) => control.handleSetVideoFPS(fps),
    "streaming.setVideoResolution": (_event, width, height) =>
      control.handleSetVideoResolution(width, height),
    "streaming.setAudioEnabled": (_event, enabled) => control.handleSetAudioEnabled(enabled),
    "streaming.setPreviewEnabled": (_event, enabled) => control.handleSetPreviewEnabled(enabled),
    "streaming.setVideoBitrate": (_event, bps) => bitrate.handleSetVideoBitrate(bps),
    "streaming.setScreenshareBitrateOverride": (_event, bps) =>
      bitrate.handleSetScreenshareBitrateOverride(bps),
    // The page draws it, here and for the viewers.
    "streaming.setWatermark": (_event, content, positionX, positionY) => {
      log.info(`Watermark: "${content}" at ${positionX}, ${positionY}`);
      return { success: true };
    },
    "streaming.getWatermark": () => control.handleGetWatermark(),
    "streaming.selectScreenSource": (_event, displayId) => sources.handleSelectScreenSource(displayId),
    "streaming.selectWindowSource": (_event, windowId) => sources.handleSelectWindowSource(windowId),
    // Any path will do here: another site's page in the window must not present the user's files.
    "streaming.selectFileSource": (event, filePath) => {
      if (isTrustedSender(event)) return sources.handleSelectFileSource(filePath);
      log.warn("selectFileSource: refused, sender is not the app origin");
      return { success: false, error: "Only the application's own pages may open files" };
    },
    "streaming.selectPremiereSource": () => sources.handleSelectPremiereSource(),
    "streaming.clearSource": () => sources.handleClearSource(),
    "streaming.notifyDamSourceSelected": (_event, { name, damType }) => {
      log.info(`DAM source selected: ${name} (${damType})`);
      return { success: true };
    },
  });
  log.info("Streaming handlers registered");
  return requests;
}
