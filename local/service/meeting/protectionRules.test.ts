import { expect, it } from "vitest";
import type { FeatureDefaults } from "../../../web/api/workspacesApi";
import { protectionRefusal, type RequestedProtection } from "./protectionRules";
import { watchRefusal } from "./watching";

const drmAlways: FeatureDefaults = { drmDefault: "always" };
const forensicAlways: FeatureDefaults = { forensicWatermarkDefault: "always" };

it.each<[string, RequestedProtection, FeatureDefaults, string | undefined]>([
  ["nothing asked, nothing required", {}, {}, undefined],
  ["a window where DRM is required", {}, drmAlways, "drm_required"],
  ["a protected file where DRM is required", { streamType: "dam", drmEnabled: true }, drmAlways, undefined],
  [
    "a file protected when it was prepared",
    { streamType: "dam", damType: "mediapackage" },
    drmAlways,
    undefined,
  ],
  [
    "a file prepared without protection",
    { streamType: "dam", damType: "mediapackage", isPlainFile: true },
    drmAlways,
    "drm_required",
  ],
  ["a window with DRM", { drmEnabled: true }, {}, "drm_unsupported_for_source"],
  ["both protections", { drmEnabled: true, forensicWatermarkEnabled: true }, {}, "drm_forensic_exclusive"],
  [
    "a marked file",
    { streamType: "dam", forensicWatermarkEnabled: true },
    {},
    "forensic_unsupported_for_source",
  ],
  ["an unmarked window where marks are required", {}, forensicAlways, "forensic_required"],
  ["a marked window where marks are required", { forensicWatermarkEnabled: true }, forensicAlways, undefined],
])("%s", (_case, wish, defaults, code) => expect(protectionRefusal(wish, defaults)).toBe(code));

it.each([
  ["a guest, anyone may", true, false, false, "anyone", undefined],
  ["a guest, a mark in the picture", true, false, true, "anyone", "forensic_guest_blocked"],
  ["a guest, accounts only", true, false, false, "account", "guest_access_disabled"],
  ["an account, accounts only", false, false, true, "account", undefined],
  ["an account, single sign-on only", false, false, false, "sso", "guest_access_disabled"],
] as const)("%s", (_case, isGuest, usesSso, forensicWatermarkEnabled, guestAccessDefault, code) =>
  expect(watchRefusal({ isGuest, usesSso }, { forensicWatermarkEnabled }, { guestAccessDefault })).toBe(code),
);
