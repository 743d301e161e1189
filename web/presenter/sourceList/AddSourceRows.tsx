import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { isChannelModeAtom } from "../../policy/bufferState";
import { isPickingCaptureAtom } from "../../publishing/whip/screenshareState";
import { isAtChannelLimitAtom } from "../../sources/channels/channelFiles";
import { useOfferedIntegrations } from "../../sources/cloud/integrations/useAppIntegrations";
import { useLocalFileList } from "../../sources/files/localFileRows";
import { SourceOptionRow } from "../../sources/rows/SourceOptionRow";
import { INTEGRATIONS_OPTION, screenshareOption, videoFileOption } from "../../sources/rows/sourceOptions";
import { integrationPanelAtom } from "../../stores/consoleState";
import { isPresentingAtom, shownSourceAtom } from "../../stores/presentation";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { useTheme } from "../../stores/themeState";
import { IntegrationPanel } from "../../stores/vocabulary";
import { mayCapture, type SourceSelect } from "../picker/selectCapture";
import { pickScreenshare } from "../screenshare/pickScreenshare";
import { useSourceOptions } from "./useSourceOptions";

/** The ways to add something to present. With `hasContent` they add to what is listed above them. */
export function AddSourceRows({
  hasContent,
  onSourceSelect,
}: {
  hasContent: boolean;
  onSourceSelect: SourceSelect;
}) {
  const { file, screenshare, isScreenshareBuffered, premiere } = useSourceOptions();
  const { state: integrations } = useOfferedIntegrations();
  const sourceType = useAtomValue(shownSourceAtom)?.type;
  const isPresentingFile = useAtomValue(isPresentingAtom) && (sourceType === "file" || sourceType === "dam");
  const isPicking = useAtomValue(isPickingCaptureAtom);
  const { theme } = useTheme();
  const isChannelMode = useAtomValue(isChannelModeAtom);
  const { handleAddFiles } = useLocalFileList({
    pickerSource: isChannelMode ? "present_panel_mp" : "present_panel_inline",
  });
  const atLimit = useAtomValue(isAtChannelLimitAtom);
  const addEvent = isPresentingFile
    ? MixpanelEvent.DesktopLocalUploadAddFiles
    : MixpanelEvent.DesktopOpenFileSelection;

  return (
    <>
      <SourceOptionRow
        state={file}
        {...videoFileOption(hasContent)}
        atLimit={atLimit}
        onClick={() => {
          mixpanelService.track(isChannelMode ? MixpanelEvent.DesktopMediaPackageAddFiles : addEvent);
          void handleAddFiles();
        }}
      />
      <SourceOptionRow
        state={screenshare}
        {...screenshareOption(hasContent)}
        atLimit={atLimit}
        // One picker at a time; the browser can't close the first.
        busy={isScreenshareBuffered && isPicking}
        source={isScreenshareBuffered ? "buffered" : "webrtc"}
        onClick={async () => {
          if (isScreenshareBuffered) {
            mixpanelService.track(MixpanelEvent.DesktopOpenBufferedScreenshare);
            // Without the permission, macOS lists nothing, and doesn't say why.
            if (await mayCapture()) await pickScreenshare();
            return;
          }
          mixpanelService.track(MixpanelEvent.DesktopOpenScreenShareSelection);
          void onSourceSelect("window");
        }}
      />
      {/* Open at the limit too: there the cloud files are removed that take the channels. */}
      <SourceOptionRow
        state={integrations}
        {...INTEGRATIONS_OPTION}
        onClick={() => {
          mixpanelService.track(MixpanelEvent.DesktopOpenDAMPanel);
          sharedStore.set(integrationPanelAtom, IntegrationPanel.AppIntegrations);
        }}
      />
      <SourceOptionRow
        state={premiere}
        icon={<img src={`/themed/${theme}/premiere-pro.svg`} alt="Premiere Pro" className="size-5" />}
        title="Present Premiere"
        subtitle="Select a Premiere project"
        isCurrent={sourceType === "premiere"}
        onClick={async () => {
          if (await onSourceSelect("premiere"))
            sharedStore.set(integrationPanelAtom, IntegrationPanel.Premiere);
        }}
      />
    </>
  );
}
