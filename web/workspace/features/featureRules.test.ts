import { expect, it } from "vitest";
import type { FeatureDefaults } from "../../api/workspacesApi";
import {
  type Confirmation,
  fileBufferChangePatch,
  fileBufferRule,
  integrationVisibility,
  screenshareBufferRule,
  securityChangePatch,
} from "./featureRules";

const FIELDS: Record<string, string> = {
  drm: "drmDefault",
  forensic: "forensicWatermarkDefault",
  files: "fileBufferDefault",
  screens: "screenshareBufferDefault",
};

/** Reads "drm=software files=s3". */
const defaults = (text: string): FeatureDefaults =>
  Object.fromEntries(
    text.split(" ").map((pair) => {
      const [field = "", value] = pair.split("=");
      return [FIELDS[field], value];
    }),
  );

it.each<[before: string, pick: string, patch: string, confirmation?: Confirmation]>([
  [
    "forensic=on files=never",
    "drm=software",
    "drm=software forensic=off files=no_cache screens=buffer",
    "drmOverForensic",
  ],
  ["drm=hardware files=s3", "forensic=on", "forensic=on drm=off files=never", "forensicOverDrm"],
  ["files=s3", "forensic=always", "forensic=always files=never"],
  ["files=never", "drm=always", "drm=always files=no_cache screens=buffer", "drmOverUnprotectedFilms"],
  ["files=s3", "drm=hardware", "drm=hardware screens=buffer", "drmOverUnprotectedFilms"],
  ["drm=software files=s3", "drm=always", "drm=always screens=buffer", "drmOverUnprotectedFilms"],
  ["drm=always files=s3", "drm=hardware", "drm=hardware screens=buffer"],
  ["drm=software files=s3", "drm=off", "drm=off"],
  ["drm=software files=never", "forensic=off", "forensic=off"],
  ["drm=software files=s3", "files=no_cache", "files=no_cache screens=buffer"],
  ["drm=always files=never", "files=s3", "files=s3 screens=buffer"],
  ["forensic=on files=never", "files=s3", "files=s3 forensic=off", "bufferingEndsForensic"],
  ["drm=software files=s3", "files=never", "files=never drm=off", "realTimeEndsDrm"],
  ["forensic=always files=s3", "files=never", "files=never"],
])("with %s, picking %s saves %s", (before, pick, patch, confirmation = undefined) => {
  const picked = defaults(pick);
  const change = picked.fileBufferDefault
    ? fileBufferChangePatch(picked.fileBufferDefault, defaults(before))
    : securityChangePatch(picked as Required<FeatureDefaults>, defaults(before));
  expect(change).toEqual({ patch: defaults(patch), confirmation });
});

it.each([
  ["forensic=always files=s3 screens=s3", "never: never", "buffer never: buffer", "hidden shown shown"],
  [
    "forensic=on files=never screens=never",
    "s3 no_cache never: never",
    "buffer never: never",
    "shown shown shown",
  ],
  ["drm=always files=never screens=never", "s3 no_cache: s3", "buffer: buffer", "shown hidden hidden"],
  ["drm=hardware files=no_cache", "s3 no_cache never: no_cache", "buffer: buffer", "shown shown unprotected"],
])("with %s, offers only what can be delivered", (text, files, screens, integrations) => {
  const stored = defaults(text);
  const describe = ({ options, shown }: { options: readonly { value: string }[]; shown?: string }) =>
    `${options.map(({ value }) => value).join(" ")}: ${shown}`;
  const categories = ["cloud-storage-mediapackage", "premiere", "studio"] as const;
  expect(describe(fileBufferRule(stored))).toBe(files);
  expect(describe(screenshareBufferRule(stored))).toBe(screens);
  expect(categories.map((category) => integrationVisibility(category, stored)).join(" ")).toBe(integrations);
});
