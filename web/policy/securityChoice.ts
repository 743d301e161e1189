import type { FeatureDefaults } from "../api/workspacesApi";

type Defaults = FeatureDefaults | null | undefined;

const isOneOf = <Value>(value: Value, ...values: Value[]) => values.includes(value);

export const isDrmDefaultOn = (defaults: Defaults) =>
  isOneOf(defaults?.drmDefault, "software", "always", "hardware", "hardware_always");
export const isDrmEnforcedDefault = (defaults: Defaults) =>
  isOneOf(defaults?.drmDefault, "always", "hardware_always");
export const isHardwareDrmDefault = (defaults: Defaults) =>
  isOneOf(defaults?.drmDefault, "hardware", "hardware_always");
export const isHardwareDrmEnforcedDefault = (defaults: Defaults) =>
  defaults?.drmDefault === "hardware_always";
export const isForensicDefaultOn = (defaults: Defaults) =>
  isOneOf(defaults?.forensicWatermarkDefault, "on", "always");
export const isForensicEnforcedDefault = (defaults: Defaults) =>
  defaults?.forensicWatermarkDefault === "always";

/** Which protections and which kinds of buffering can be used. */
export interface ProtectionAvailability {
  drm: boolean;
  s3: boolean;
  mediaPackage: boolean;
  bufferedScreenshare: boolean;
  drmBufferedScreenshare: boolean;
  forensic: boolean;
  forensicScreenshare: boolean;
}

export function protectionAvailability(isAvailable: boolean): ProtectionAvailability {
  return {
    drm: isAvailable,
    s3: isAvailable,
    mediaPackage: isAvailable,
    bufferedScreenshare: isAvailable,
    drmBufferedScreenshare: isAvailable,
    forensic: isAvailable,
    forensicScreenshare: isAvailable,
  };
}

type DrmAvailability = Omit<ProtectionAvailability, "forensic" | "forensicScreenshare">;

export function securityCapabilities(availability: DrmAvailability) {
  const { drm, s3, mediaPackage, bufferedScreenshare, drmBufferedScreenshare } = availability;
  const fileDrm = drm && (s3 || mediaPackage);
  const screenDrm = drm && drmBufferedScreenshare && bufferedScreenshare;
  return { fileDrm, mediaPackageDrm: drm && mediaPackage, screenDrm, canDrm: fileDrm || screenDrm };
}

export const canDrm = (availability: DrmAvailability) => securityCapabilities(availability).canDrm;

export const canForensicScreenshare = (
  availability: Pick<ProtectionAvailability, "forensicScreenshare" | "bufferedScreenshare">,
) => availability.forensicScreenshare && availability.bufferedScreenshare;

export interface SecurityDefaults {
  drmEnforced: boolean;
  drmDefaultOn: boolean;
  forensicEnforced: boolean;
  forensicDefaultOn: boolean;
}

/** Enforced DRM cancels an enforced forensic watermark: no presentation carries both. */
export function effectiveSecurityDefaults(
  defaults: SecurityDefaults,
  availability: DrmAvailability & { forensic: boolean },
): SecurityDefaults {
  const drmCapable = canDrm(availability);
  const drmEnforced = defaults.drmEnforced && drmCapable;
  return {
    drmEnforced,
    drmDefaultOn: defaults.drmDefaultOn && drmCapable,
    forensicEnforced: defaults.forensicEnforced && availability.forensic && !drmEnforced,
    forensicDefaultOn: defaults.forensicDefaultOn && availability.forensic,
  };
}

export interface AppliedSecurityDefaults extends SecurityDefaults {
  drmCapable: boolean;
  forensicEntitled: boolean;
}

export function securityDefaultsFromFeatureDefaults(
  defaults: Defaults,
  availability: ProtectionAvailability,
): AppliedSecurityDefaults {
  const wanted: SecurityDefaults = {
    drmEnforced: isDrmEnforcedDefault(defaults),
    drmDefaultOn: isDrmDefaultOn(defaults),
    forensicEnforced: isForensicEnforcedDefault(defaults),
    forensicDefaultOn: isForensicDefaultOn(defaults),
  };
  return {
    ...effectiveSecurityDefaults(wanted, availability),
    drmCapable: canDrm(availability),
    forensicEntitled: availability.forensic,
  };
}

export interface SecurityChoiceInput extends SecurityDefaults {
  /** Null when the presenter made no choice. */
  drmChoice: boolean | null;
  forensicChoice: boolean | null;
}

export interface SecurityChoice {
  drm: boolean;
  forensic: boolean;
}

/** A presentation carries one protection at most. */
export function resolveSecurityChoice(input: SecurityChoiceInput): SecurityChoice {
  if (input.drmEnforced) return { drm: true, forensic: false };
  if (input.forensicEnforced) return { drm: false, forensic: true };
  const drm = input.drmChoice ?? input.drmDefaultOn;
  const forensic = input.forensicChoice ?? input.forensicDefaultOn;
  if (!drm || !forensic) return { drm, forensic };
  const onlyForensicChosen = input.forensicChoice !== null && input.drmChoice === null;
  return { drm: !onlyForensicChosen, forensic: onlyForensicChosen };
}

export function resolveEntitledSecurityChoice(
  input: SecurityChoiceInput & { drmEntitled: boolean; forensicEntitled: boolean },
): SecurityChoice {
  const { drmEntitled, forensicEntitled } = input;
  const choice = resolveSecurityChoice({
    ...input,
    ...(!drmEntitled && { drmChoice: false, drmEnforced: false, drmDefaultOn: false }),
    ...(!forensicEntitled && { forensicChoice: false, forensicEnforced: false, forensicDefaultOn: false }),
  });
  return { drm: choice.drm && drmEntitled, forensic: choice.forensic && forensicEntitled };
}
