import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { hostCapabilities } from "../../platform/platform";
import type { PickedDelivery } from "../../policy/deliveryOptions";
import { screenshareOptionState } from "../../policy/screenshareOption";
import { useScreenshareBufferMode } from "../../policy/useBufferModes";
import { useSourceAvailability } from "../../policy/useSourceAvailability";
import { supportsKeyFrameEncodingOption } from "../../publishing/whip/keyFrames";

/** How a window or screen would be presented from here now; null when there is no way. */
export function useScreenshareOption(): PickedDelivery | null {
  const { canShareInRealTime, isMeetingClient } = hostCapabilities();
  const isLoaded = useCurrentWorkspace().workspace !== undefined;
  return screenshareOptionState(useSourceAvailability(), {
    webrtcAvailable: isLoaded && canShareInRealTime,
    // From a meeting client, a window of the person's browser can capture instead.
    bufferedAvailable: isLoaded && (isMeetingClient || supportsKeyFrameEncodingOption()),
    preferred: useScreenshareBufferMode().mode,
  });
}
