import { ipcMain } from "electron";
import { bridgeRequests } from "../../../../shared/bridgeRoutes";
import { createLogger } from "../../core/logging";
import { getNativeAddon } from "../../native/addonLoader";
import { CaptureControl } from "../../streaming/captureControl";
import { ScreenshareBitrate } from "../../streaming/screenshareBitrate";
import { SourceAnnouncer } from "../../streaming/sourceAnnouncer";
import { SourceSelection } from "../../streaming/sourceSelection";
import { isTrustedSender } from "../trustedSender";
import { forcePublisherKeyframe } from "./janusHandlers";

const log = createLogger("StreamingHandlers");

type Handler = Parameters<typeof ipcMain.handle>[1];

/** Passes the page's arguments on without the event. */
const answer =
  // biome-ignore lint/suspicious/noExplicitAny: each operation names the types of its arguments.
    (operation: (...args: any[]) => unknown): Handler =>
    (_event, ...args) =>
      operation(...args);

export function registerStreamingHandlers(): void {
  const control = new CaptureControl(getNativeAddon);
  const bitrate = new ScreenshareBitrate(getNativeAddon);
  const sources = new SourceSelection({
    getEngine: getNativeAddon,
    announcer: new SourceAnnouncer(getNativeAddon),
    bitrate,
    forcePublisherKeyframe,
  });

  const operations: [route: string, operation: Parameters<typeof answer>[0]][] = [
    [bridgeRequests.streamingInitialize, (config: unknown) => control.initialize(config)],
    [
      bridgeRequests.streamingUpdateConfig,
      (config: unknown) => {
        log.debug("Streaming configuration update:", config);
        return { success: true };
      },
    ],
    [bridgeRequests.streamingStart, () => control.start()],
    [bridgeRequests.streamingStop, () => control.stop()],
    [bridgeRequests.streamingGetStatus, () => control.getStatus()],
    [bridgeRequests.checkBlockedProcesses, () => control.checkBlockedProcesses()],
    [bridgeRequests.pausePlayback, () => control.playback("pausePlayback")],
    [bridgeRequests.resumePlayback, () => control.playback("resumePlayback")],
    [bridgeRequests.seekTo, (timeInSeconds: number) => control.playback("seekTo", { timeInSeconds })],
    [bridgeRequests.setLoop, (loop: boolean) => control.playback("setLoop", { loop })],
    [bridgeRequests.stepForward, () => control.stepFrame("stepForward")],
    [bridgeRequests.stepBackward, () => control.stepFrame("stepBackward")],
    [bridgeRequests.setVideoFPS, (fps: number) => control.setVideoFPS(fps)],
    [
      bridgeRequests.setVideoResolution,
      (width: number, height: number) => control.setVideoResolution(width, height),
    ],
    [bridgeRequests.setStreamingAudioEnabled, (enabled: boolean) => control.setAudioEnabled(enabled)],
    [bridgeRequests.setPreviewEnabled, (enabled: boolean) => control.setPreviewEnabled(enabled)],
    [bridgeRequests.setVideoBitrate, (bps: number) => bitrate.setVideoBitrate(bps)],
    [bridgeRequests.setScreenshareBitrateOverride, (bps: unknown) => bitrate.setOverride(bps)],
    [
      bridgeRequests.setWatermark,
      // The page draws it, here and for the viewers.
      (content: string, positionX: number, positionY: number) => {
        log.info(`Watermark: "${content}" at ${positionX}, ${positionY}`);
        return { success: true };
      },
    ],
    [bridgeRequests.getWatermark, () => control.getWatermark()],
    [bridgeRequests.selectScreenSource, (displayId?: number) => sources.selectScreenSource(displayId)],
    [bridgeRequests.selectWindowSource, (windowId: number) => sources.selectWindowSource(windowId)],
    [bridgeRequests.selectPremiereSource, () => sources.selectPremiereSource()],
    [bridgeRequests.clearSource, () => sources.clearSource()],
    [
      bridgeRequests.notifyDamSourceSelected,
      ({ name, damType }: { name: string; damType: string }) => {
        log.info(`DAM source selected: ${name} (${damType})`);
        return { success: true };
      },
    ],
  ];
  for (const [route, operation] of operations) ipcMain.handle(route, answer(operation));
  // Any path will do here: another site's page in the window must not present the user's files.
  ipcMain.handle(bridgeRequests.selectFileSource, (event, filePath: string) => {
    if (isTrustedSender(event)) return sources.selectFileSource(filePath);
    log.warn("selectFileSource: refused, sender is not the app origin");
    return { success: false, error: "Only the application's own pages may open files" };
  });
  log.info("Streaming handlers registered");
}
