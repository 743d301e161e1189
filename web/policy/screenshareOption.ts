import { sharedStore } from "../stores/sharedStore";
import type { ScreenshareBufferMode } from "./bufferModes";
import { screenshareBufferModeAtom } from "./bufferState";
import {
  type DeliveryOptionStates,
  type OptionState,
  type PickedDelivery,
  pickDeliveryOption,
} from "./deliveryOptions";

interface ScreenshareDelivery {
  /** What the surface can do at all. */
  webrtcAvailable: boolean;
  bufferedAvailable: boolean;
  preferred?: ScreenshareBufferMode;
}

const HIDDEN: OptionState = { status: "hidden" };

/** How a window or screen would be delivered; null when there is no way. */
export function screenshareOptionState(
  states: DeliveryOptionStates,
  {
    webrtcAvailable,
    bufferedAvailable,
    preferred = sharedStore.get(screenshareBufferModeAtom),
  }: ScreenshareDelivery,
): PickedDelivery | null {
  return pickDeliveryOption(
    preferred === "buffer",
    webrtcAvailable ? states["screen-webrtc"] : HIDDEN,
    bufferedAvailable ? states["buffered-screenshare"] : HIDDEN,
  );
}
