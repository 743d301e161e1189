import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { detectPlatform, IN_MEETING_PLATFORMS } from "../../platform/platform";
import type { PickedDelivery } from "../../policy/deliveryOptions";
import { screenshareOptionState } from "../../policy/screenshareOption";
import { useScreenshareBufferMode } from "../../policy/useBufferModes";
import { useSourceAvailability } from "../../policy/useSourceAvailability";
import { supportsKeyFrameEncodingOption } from "../../publishing/whip/keyFrames";

/** How a window or screen would be presented from here now; null when there is no way. */
export function useScreenshareOption(): PickedDelivery | null {
  const isInMeetingClient = IN_MEETING_PLATFORMS.has(detectPlatform());
  const isLoaded = useCurrentWorkspace().workspace !== undefined;
  return screenshareOptionState(useSourceAvailability(), {
    // The views that meeting clients embed cannot capture the screen for a real-time stream.
    webrtcAvailable: isLoaded && !isInMeetingClient,
    bufferedAvailable: isLoaded && (isInMeetingClient || supportsKeyFrameEncodingOption()),
    preferred: useScreenshareBufferMode().mode,
  });
}
