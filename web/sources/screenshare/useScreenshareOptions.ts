import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { detectPlatform, hostCapabilities, Platform } from "../../platform/platform";
import { disabledReasonOf, type PickedDelivery } from "../../policy/deliveryOptions";
import { fileOptionState } from "../../policy/fileOption";
import { screenshareOptionState } from "../../policy/screenshareOption";
import { useScreenshareBufferMode } from "../../policy/useBufferModes";
import { useSourceAvailability } from "../../policy/useSourceAvailability";
import { useOfferedIntegrations } from "../cloud/integrations/useAppIntegrations";

interface ScreenshareFacts {
  /** The browser can request key frames, without which it can't share through the buffer. */
  bufferedScreenshareSupported: boolean;
}

/** How a page in a browser or a meeting client can share a screen, and what else it can add. */
export function useScreenshareOptions({ bufferedScreenshareSupported }: ScreenshareFacts) {
  const { canShareInRealTime: screenshareSupported, isMeetingClient } = hostCapabilities();
  const platform = detectPlatform();
  const { workspace, isLoading: isWorkspaceLoading } = useCurrentWorkspace();
  const hasWebrtcScreenshare = workspace !== undefined;
  const hasBufferedScreenshare = workspace !== undefined;
  const states = useSourceAvailability();
  const picked = screenshareOptionState(states, {
    webrtcAvailable: hasWebrtcScreenshare && screenshareSupported,
    // From a meeting client, a window of the person's browser can capture instead.
    bufferedAvailable: hasBufferedScreenshare && (isMeetingClient || bufferedScreenshareSupported),
    preferred: useScreenshareBufferMode().mode,
  });
  const disabledOf = (option: PickedDelivery["option"]) =>
    picked?.option === option ? disabledReasonOf(picked.state) : undefined;
  const file = fileOptionState(states);
  const { state: integrations } = useOfferedIntegrations();
  return {
    ...{ isWorkspaceLoading, hasWebrtcScreenshare, hasBufferedScreenshare, screenshareSupported },
    isTeams: platform === Platform.TEAMS,
    isZoom: platform === Platform.ZOOM,
    isGoogleMeet: platform === Platform.GOOGLE_MEET,
    /** Undefined where there is no way to share. */
    screenshareOption: picked?.option,
    offerBufferedScreenshare: picked?.option === "buffered",
    /** For the entries that add something: which of them there are, and why one isn't open now. */
    sectionProps: {
      showVideoFile: file.status !== "hidden",
      videoFileDisabled: disabledReasonOf(file),
      appWindowDisabled: disabledOf("webrtc"),
      bufferedScreenDisabled: disabledOf("buffered"),
      showCloud: integrations.status !== "hidden",
      cloudDisabled: disabledReasonOf(integrations),
    },
  };
}
