import { FileBufferMode } from "./bufferModes";
import { combineOptionStates, type DeliveryOptionStates, type OptionState } from "./deliveryOptions";

/** Whether a video file can be presented in any way. */
export const fileOptionState = (states: DeliveryOptionStates): OptionState =>
  combineOptionStates([states["file-webrtc"], states["file-s3"], states["file-mediapackage"]]);

/** Whether a new file goes out in real time. One that is added to a real-time presentation always does. */
export function shouldStreamViaWebRTC(facts: {
  bufferMode: FileBufferMode;
  hasLocalPath: boolean;
  isWebRTCStreaming: boolean;
}): boolean {
  return facts.isWebRTCStreaming || (facts.hasLocalPath && facts.bufferMode === FileBufferMode.MANUAL);
}
