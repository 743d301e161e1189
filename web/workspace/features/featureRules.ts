import type { ServerFileBufferMode } from "../../api/usersApi";
import type { DrmDefault, FeatureDefaults, ForensicWatermarkDefault } from "../../api/workspacesApi";
import {
  FILE_BUFFER_MODE_LABELS,
  fileBufferModeToServer,
  normalizeScreenshareBufferMode,
  SCREENSHARE_BUFFER_MODE_LABELS,
  SCREENSHARE_BUFFER_MODES,
} from "../../policy/bufferModes";
import {
  type DeliveryOption,
  isDrmCapableOption,
  isForensicCapableOption,
} from "../../policy/deliveryOptions";
import {
  isDrmDefaultOn,
  isDrmEnforcedDefault,
  isForensicDefaultOn,
  isForensicEnforcedDefault,
} from "../../policy/securityChoice";

// DRM and forensic watermarking exclude each other. DRM needs buffered delivery; forensic watermarking
// needs files delivered in real time. Every patch made here keeps that true.

export const FILE_BUFFER_OPTIONS = (["s3", "mediapackage", "manual"] as const).map((mode) => ({
  value: fileBufferModeToServer(mode),
  label: FILE_BUFFER_MODE_LABELS[mode],
}));

export const SCREENSHARE_BUFFER_OPTIONS = SCREENSHARE_BUFFER_MODES.map((value) => ({
  value,
  label: SCREENSHARE_BUFFER_MODE_LABELS[value],
}));

export type Confirmation =
  | "drmOverForensic"
  | "drmOverUnprotectedFilms"
  | "forensicOverDrm"
  | "bufferingEndsForensic"
  | "realTimeEndsDrm";

export interface DefaultsChange {
  /** Only the fields to change. */
  patch: FeatureDefaults;
  /** The patch also takes away what the user did not touch, a protection or films that are ready: ask first. */
  confirmation?: Confirmation;
}

const isBuffered = (mode: ServerFileBufferMode | undefined) => mode === "s3" || mode === "no_cache";

/** The file modes on offer, and the one to show: the stored one unless an enforced protection rules it out. */
export function fileBufferRule(defaults: FeatureDefaults) {
  const options = FILE_BUFFER_OPTIONS.filter(({ value }) =>
    isForensicEnforcedDefault(defaults)
      ? !isBuffered(value)
      : isBuffered(value) || !isDrmEnforcedDefault(defaults),
  );
  const stored = defaults.fileBufferDefault;
  return { options, stored, shown: (options.find(({ value }) => value === stored) ?? options[0])?.value };
}

export function screenshareBufferRule(defaults: FeatureDefaults) {
  const stored = normalizeScreenshareBufferMode(defaults.screenshareBufferDefault) ?? undefined;
  return isDrmDefaultOn(defaults)
    ? { options: SCREENSHARE_BUFFER_OPTIONS.slice(0, 1), stored, shown: "buffer" as const }
    : { options: SCREENSHARE_BUFFER_OPTIONS, stored, shown: stored };
}

export function fileBufferChangePatch(
  fileBufferDefault: ServerFileBufferMode,
  defaults: FeatureDefaults,
): DefaultsChange {
  if (isBuffered(fileBufferDefault) && defaults.forensicWatermarkDefault === "on") {
    return {
      patch: { fileBufferDefault, forensicWatermarkDefault: "off" },
      confirmation: "bufferingEndsForensic",
    };
  }
  if (!isBuffered(fileBufferDefault) && isDrmDefaultOn(defaults) && !isDrmEnforcedDefault(defaults)) {
    return { patch: { fileBufferDefault, drmDefault: "off" }, confirmation: "realTimeEndsDrm" };
  }
  return { patch: applyBufferConsequences({ fileBufferDefault }, defaults) };
}

export function securityChangePatch(
  choice: { drmDefault: DrmDefault } | { forensicWatermarkDefault: ForensicWatermarkDefault },
  defaults: FeatureDefaults,
): DefaultsChange {
  const picked: FeatureDefaults = choice;
  if (isDrmDefaultOn(picked) && isForensicDefaultOn(defaults)) {
    const patch = applyBufferConsequences({ ...picked, forensicWatermarkDefault: "off" }, defaults);
    return { patch, confirmation: "drmOverForensic" };
  }
  if (isForensicDefaultOn(picked) && isDrmDefaultOn(defaults)) {
    const patch = applyBufferConsequences({ ...picked, drmDefault: "off" }, defaults);
    return { patch, confirmation: "forensicOverDrm" };
  }
  if (isDrmDefaultOn(picked)) {
    // Enforced, it is also turned on for those who had turned it off.
    const isKept = isDrmEnforcedDefault(picked) ? isDrmEnforcedDefault(defaults) : isDrmDefaultOn(defaults);
    const patch = applyBufferConsequences(picked, defaults);
    return isKept ? { patch } : { patch, confirmation: "drmOverUnprotectedFilms" };
  }
  return { patch: isForensicDefaultOn(picked) ? applyBufferConsequences(picked, defaults) : picked };
}

/** Adds the delivery that the resulting protection needs. */
function applyBufferConsequences(patch: FeatureDefaults, defaults: FeatureDefaults): FeatureDefaults {
  const next = { ...defaults, ...patch };
  if (isDrmDefaultOn(next)) {
    const mustBuffer =
      (patch.drmDefault !== undefined || isDrmEnforcedDefault(next)) && !isBuffered(next.fileBufferDefault);
    return {
      ...patch,
      ...(mustBuffer && { fileBufferDefault: "no_cache" }),
      screenshareBufferDefault: "buffer",
    };
  }
  return isForensicDefaultOn(next) ? { ...patch, fileBufferDefault: "never" } : patch;
}

/** An integration is hidden while a protection is enforced that it cannot carry. */
export function integrationVisibility(
  category: DeliveryOption | "studio",
  defaults: FeatureDefaults,
): "shown" | "unprotected" | "hidden" {
  const isStudio = category === "studio";
  if (isDrmEnforcedDefault(defaults) && (isStudio || !isDrmCapableOption(category))) return "hidden";
  if (isForensicEnforcedDefault(defaults) && !isStudio && !isForensicCapableOption(category)) return "hidden";
  return isStudio && isDrmDefaultOn(defaults) ? "unprotected" : "shown";
}
