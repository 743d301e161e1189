import { DamType } from "../../stores/vocabulary";

/** The cloud storage services, in the order in which the lists show them. */
export const STORAGE_PROVIDERS = [DamType.FRAMEIO, DamType.BOX, DamType.ICONIK, DamType.FLOWPT] as const;
export type StorageProvider = (typeof STORAGE_PROVIDERS)[number];

export const PROVIDER_LABELS: Readonly<Record<StorageProvider, string>> = {
  frameio: "Frame.io",
  box: "Box",
  iconik: "Iconik",
  flowpt: "Flow Production Tracking",
};

/** How each provider is called in the names of analytics events. */
export const PROVIDER_EVENT_KEYS = {
  frameio: "FrameIO",
  box: "Box",
  iconik: "Iconik",
  flowpt: "FlowPT",
} as const satisfies Record<StorageProvider, string>;

export const isStorageProvider = (damType: unknown): damType is StorageProvider =>
  STORAGE_PROVIDERS.some((provider) => provider === damType);

/** The provider that a file came from, also when it is presented from a channel; null for local files. */
export function cloudProviderOf(
  file: { damType: DamType; sourceDamType?: DamType } | null | undefined,
): StorageProvider | null {
  const origin = file?.damType === DamType.MEDIAPACKAGE ? file.sourceDamType : file?.damType;
  return isStorageProvider(origin) ? origin : null;
}
