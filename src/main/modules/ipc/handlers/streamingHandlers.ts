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
    "streaming.updateConfig": (_event, config) => control.handleStreamingUpdateConfig(config),
    "streaming.start": () => control.handleStreamingStart(),
    "streaming.stop": () => control.handleStreamingStop(),
    "streaming.getStatus": () => control.handleStreamingGetStatus(),
    "streaming.checkBlockedProcesses": () => control.handleCheckBlockedProcesses(),
    "streaming.pausePlayback": () => control.handlePausePlayback(),
    "streaming.resumePlayback": () => control.handleResumePlayback(),
    "streaming.seekTo": (_event, timeInSeconds) => control.handleSeekTo(timeInSeconds),
    "streaming.setLoop": (_event, loop) => control.handleSetLoop(loop),
    "streaming.stepForward": () => control.handleStepForward(),
    "streaming.stepBackward": () => control.handleStepBackward(),
    "streaming.setVideoFPS": (_event, fps) => control.handleSetVideoFPS(fps),
    "streaming.setVideoResolution": (_event, width, height) =>
      control.handleSetVideoResolution(width, height),
    "streaming.setAudioEnabled": (_event, enabled) => control.handleSetAudioEnabled(enabled),
    "streaming.setPreviewEnabled": (_event, enabled) => control.handleSetPreviewEnabled(enabled),
    "streaming.setVideoBitrate": (_event, bps) => bitrate.handleSetVideoBitrate(bps),
    "streaming.setScreenshareBitrateOverride": (_event, bps) =>
      bitrate.handleSetScreenshareBitrateOverride(bps),
    "streaming.setWatermark": (_event, content, positionX, positionY) =>
      control.handleSetWatermark(content, positionX, positionY),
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
    "streaming.notifyDamSourceSelected": (_event, file) => sources.handleNotifyDamSourceSelected(file),
  });
  log.info("Streaming handlers registered");
  return requests;
}
