import { DamType } from "../stores/vocabulary";
import type { ScreenshareBufferMode } from "./bufferModes";
import type { SecurityChoice } from "./securityChoice";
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

export interface DeliveryContext extends SecurityChoice {
  drmEnforced: boolean;
  forensicEnforced: boolean;
}

export const isForensicCapableOption = (option: DeliveryOption): boolean =>
  option === "file-webrtc" || option === "screen-webrtc" || option === "premiere";

export const isDrmCapableOption = (option: DeliveryOption): boolean =>
  option !== "miris" && !isForensicCapableOption(option);

const carriesForensic = (option: DeliveryOption): boolean =>
  option === "buffered-screenshare" || isForensicCapableOption(option);

function blocked(isEnforced: boolean, reason: string): OptionState {
  return isEnforced ? { status: "hidden" } : { status: "disabled", reason };
}

export function deliveryOptionState(option: DeliveryOption, context: DeliveryContext): OptionState {
  const { drm, forensic, drmEnforced, forensicEnforced } = context;
  if (drm && !isDrmCapableOption(option)) return blocked(drmEnforced, TURN_OFF_DRM_TEXT);
  if (forensic && !carriesForensic(option)) {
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

/** How a window or screen would be delivered, by the ways that the surface has at all; null when there is none. */
export function pickScreenshareDelivery(
  states: DeliveryOptionStates,
  preferred: ScreenshareBufferMode,
  ways = { webrtc: true, buffered: true },
): PickedDelivery | null {
  const buffered: PickedDelivery = { option: "buffered", state: states["buffered-screenshare"] };
  const webrtc: PickedDelivery = { option: "webrtc", state: states["screen-webrtc"] };
  const candidates = (preferred === "buffer" ? [buffered, webrtc] : [webrtc, buffered]).filter(
    ({ option }) => ways[option],
  );
  return (
    candidates.find(({ state }) => state.status === "available") ??
    candidates.find(({ state }) => state.status === "disabled") ??
    null
  );
}

export const bufferedFileOption = (damType: DamType): DeliveryOption =>
  damType === DamType.MEDIAPACKAGE ? "file-mediapackage" : "file-s3";

export interface SecurityFlags {
  drmEnabled: boolean;
  forensicWatermarkEnabled: boolean;
}

/** The flags that a presentation through this option starts with. */
export function securityFlagsForOption(
  option: DeliveryOption,
  { drm, forensic }: SecurityChoice,
): SecurityFlags {
  const drmEnabled = drm && isDrmCapableOption(option);
  return {
    drmEnabled,
    forensicWatermarkEnabled: !drmEnabled && forensic && carriesForensic(option),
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
