import { DamType, StreamMode } from "../stores/vocabulary";
import type { ProtectionAvailability, SecurityChoice } from "./securityChoice";
import {
  CHECKING_SECURITY_TEXT,
  DRM_ORG_REQUIRED_TEXT,
  PREPARED_WITHOUT_DRM_TEXT,
  TURN_OFF_DRM_TEXT,
  TURN_OFF_FORENSIC_TEXT,
  UPLOADED_WITHOUT_DRM_TEXT,
} from "./securityTexts";

/** The ways of presenting that the panels offer. */
export const DELIVERY_OPTIONS = [
  "file-s3",
  "file-mediapackage",
  "file-webrtc",
  "cloud-storage-s3",
  "cloud-storage-mediapackage",
  "screen-webrtc",
  "buffered-screenshare",
  "premiere",
  "miris",
] as const;
export type DeliveryOption = (typeof DELIVERY_OPTIONS)[number];

export type OptionState =
  { status: "available" } | { status: "disabled"; reason: string } | { status: "hidden" };

/** What the caller offers. Buffering counts unless it is false, a watermarked screenshare only when true. */
export type DeliveryEntitlements = Partial<
  Pick<
    ProtectionAvailability,
    "s3" | "mediaPackage" | "bufferedScreenshare" | "drmBufferedScreenshare" | "forensicScreenshare"
  >
>;

export interface DeliveryContext extends SecurityChoice {
  drmEnforced: boolean;
  forensicEnforced: boolean;
  entitlements?: DeliveryEntitlements;
}

export function isDrmCapableOption(option: DeliveryOption, entitlements: DeliveryEntitlements = {}): boolean {
  const { s3, mediaPackage, bufferedScreenshare, drmBufferedScreenshare } = entitlements;
  switch (option) {
    case "file-s3":
    case "cloud-storage-s3":
      return s3 !== false;
    case "file-mediapackage":
    case "cloud-storage-mediapackage":
      return mediaPackage !== false;
    case "buffered-screenshare":
      return bufferedScreenshare !== false && drmBufferedScreenshare !== false;
    case "file-webrtc":
    case "screen-webrtc":
    case "premiere":
    case "miris":
      return false;
  }
}

export function isForensicCapableOption(option: DeliveryOption): boolean {
  return option === "file-webrtc" || option === "screen-webrtc" || option === "premiere";
}

function carriesForensic(option: DeliveryOption, entitlements: DeliveryEntitlements = {}): boolean {
  if (option === "buffered-screenshare") return entitlements.forensicScreenshare === true;
  return isForensicCapableOption(option);
}

function blocked(isEnforced: boolean, reason: string): OptionState {
  return isEnforced ? { status: "hidden" } : { status: "disabled", reason };
}

export function deliveryOptionState(option: DeliveryOption, context: DeliveryContext): OptionState {
  const { drm, forensic, drmEnforced, forensicEnforced, entitlements } = context;
  if (drm && !isDrmCapableOption(option, entitlements)) return blocked(drmEnforced, TURN_OFF_DRM_TEXT);
  if (forensic && !carriesForensic(option, entitlements)) {
    return blocked(forensicEnforced, TURN_OFF_FORENSIC_TEXT);
  }
  return { status: "available" };
}

export type DeliveryOptionStates = Record<DeliveryOption, OptionState>;

function statesOf(stateOf: (option: DeliveryOption) => OptionState): DeliveryOptionStates {
  return Object.fromEntries(
    DELIVERY_OPTIONS.map((option) => [option, stateOf(option)]),
  ) as DeliveryOptionStates;
}

export const deliveryOptionStates = (context: DeliveryContext) =>
  statesOf((option) => deliveryOptionState(option, context));

/** Until the settings of the workspace and the user are applied. */
export const checkingDeliveryOptionStates = () =>
  statesOf(() => ({ status: "disabled", reason: CHECKING_SECURITY_TEXT }));

export function combineOptionStates(states: readonly OptionState[]): OptionState {
  return (
    states.find(({ status }) => status === "available") ??
    states.find(({ status }) => status === "disabled") ?? { status: "hidden" }
  );
}

export interface PickedDelivery {
  option: "buffered" | "webrtc";
  state: OptionState;
}

export function pickDeliveryOption(
  preferBuffered: boolean,
  webrtcState: OptionState,
  bufferedState: OptionState,
): PickedDelivery | null {
  const buffered: PickedDelivery = { option: "buffered", state: bufferedState };
  const webrtc: PickedDelivery = { option: "webrtc", state: webrtcState };
  const candidates = preferBuffered ? [buffered, webrtc] : [webrtc, buffered];
  return (
    candidates.find(({ state }) => state.status === "available") ??
    candidates.find(({ state }) => state.status === "disabled") ??
    null
  );
}

export function deliveryOptionForStreamMode(
  streamMode: StreamMode | null | undefined,
  damType?: DamType | null,
): DeliveryOption {
  switch (streamMode) {
    case StreamMode.DAM:
      return damType === DamType.MEDIAPACKAGE ? "file-mediapackage" : "file-s3";
    case StreamMode.MediaPackage:
      return "file-mediapackage";
    case StreamMode.Miris:
      return "miris";
    case StreamMode.BufferedScreenshare:
      return "buffered-screenshare";
    default:
      return "file-webrtc";
  }
}

export interface SecurityFlags {
  drmEnabled: boolean;
  forensicWatermarkEnabled: boolean;
}

/** The flags that a presentation through this option starts with. */
export function securityFlagsForOption(
  option: DeliveryOption,
  { drm, forensic, entitlements }: SecurityChoice & { entitlements?: DeliveryEntitlements },
): SecurityFlags {
  const drmEnabled = drm && isDrmCapableOption(option, entitlements);
  return {
    drmEnabled,
    forensicWatermarkEnabled: !drmEnabled && forensic && carriesForensic(option, entitlements),
  };
}

/** A channel or a live screenshare was protected, or not, when it was made. */
export function securityFlagsForDam(
  damType: DamType | null | undefined,
  drm: boolean,
): { forensicWatermarkEnabled: false; drmEnabled?: boolean } {
  const isSettled = !damType || damType === DamType.MEDIAPACKAGE || damType === DamType.MEDIAMTX;
  return { forensicWatermarkEnabled: false, ...(!isSettled && { drmEnabled: drm }) };
}

export function drmBlockReason(drmOn: boolean, enforced: boolean): string | undefined {
  if (!drmOn) return undefined;
  return enforced ? DRM_ORG_REQUIRED_TEXT : TURN_OFF_DRM_TEXT;
}

export function drmStateForUpload(
  drmOn: boolean,
  drmProtected: boolean | null | undefined,
  kind: "upload" | "prepare" = "upload",
): { isDrm: boolean; disabledReason?: string } {
  if (drmOn && drmProtected === false) {
    return {
      isDrm: false,
      disabledReason: kind === "prepare" ? PREPARED_WITHOUT_DRM_TEXT : UPLOADED_WITHOUT_DRM_TEXT,
    };
  }
  return { isDrm: drmOn };
}

export function disabledReasonOf(state: OptionState): { reason: string } | undefined {
  return state.status === "disabled" ? { reason: state.reason } : undefined;
}

/** @public */
export function firstDefined<First, Second>(first: First | null | undefined, second: Second): First | Second {
  return first ?? second;
}
