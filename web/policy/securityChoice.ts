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

export interface SecurityDefaults {
  drmEnforced: boolean;
  drmDefaultOn: boolean;
  forensicEnforced: boolean;
  forensicDefaultOn: boolean;
}

/** Enforced DRM cancels an enforced forensic watermark: no presentation carries both. */
export const securityDefaultsFromFeatureDefaults = (defaults: Defaults): SecurityDefaults => ({
  drmEnforced: isDrmEnforcedDefault(defaults),
  drmDefaultOn: isDrmDefaultOn(defaults),
  forensicEnforced: isForensicEnforcedDefault(defaults) && !isDrmEnforcedDefault(defaults),
  forensicDefaultOn: isForensicDefaultOn(defaults),
});

export interface SecurityChoiceInput extends SecurityDefaults {
  /** Until the settings of a workspace have been applied once, no choice counts. */
  isApplied: boolean;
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
  if (!input.isApplied) return { drm: false, forensic: false };
  if (input.drmEnforced) return { drm: true, forensic: false };
  if (input.forensicEnforced) return { drm: false, forensic: true };
  const drm = input.drmChoice ?? input.drmDefaultOn;
  const forensic = input.forensicChoice ?? input.forensicDefaultOn;
  if (!drm || !forensic) return { drm, forensic };
  const onlyForensicChosen = input.forensicChoice !== null && input.drmChoice === null;
  return { drm: !onlyForensicChosen, forensic: onlyForensicChosen };
}
