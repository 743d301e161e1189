import { DamType, type StorageProvider } from "./vocabulary";

interface CloudProvider {
  label: string;
  /** How it is called in the names of analytics events. */
  eventKey: string;
  /** The workspace's switch. */
  setting: `${string}Enabled`;
  /** By the provider's own consent page, or by credentials that the presenter pastes. */
  connectsBy: "consent" | "credentials";
  /** White strokes on a ground that is 12 units wide and high. */
  mark: { ground: string; strokes: string };
}

/** The cloud storage services, in the order in which lists show them. */
export const CLOUD_PROVIDERS = {
  frameio: {
    label: "Frame.io",
    eventKey: "FrameIO",
    setting: "frameioEnabled",
    connectsBy: "consent",
    mark: { ground: "#4b3fbf", strokes: "M3.5 5V3.5H5M7 3.5h1.5V5M8.5 7v1.5H7M5 8.5H3.5V7" },
  },
  box: {
    label: "Box",
    eventKey: "Box",
    setting: "boxEnabled",
    connectsBy: "consent",
    mark: { ground: "#1b5fbf", strokes: "m6 3 3 1.5v3L6 9 3 7.5v-3zM3 4.5 6 6l3-1.5M6 6v3" },
  },
  iconik: {
    label: "Iconik",
    eventKey: "Iconik",
    setting: "iconikEnabled",
    connectsBy: "credentials",
    mark: { ground: "#3d3a8c", strokes: "M6 5.5v3M6 3.5v.01" },
  },
  flowpt: {
    label: "Flow Production Tracking",
    eventKey: "FlowPT",
    setting: "flowptEnabled",
    connectsBy: "credentials",
    mark: { ground: "#1f5f8b", strokes: "M3.5 4.5h5M3.5 6h3M3.5 7.5h4" },
  },
} as const satisfies Record<StorageProvider, CloudProvider>;

type ConnectedBy<Way extends CloudProvider["connectsBy"]> = {
  [Provider in StorageProvider]: (typeof CLOUD_PROVIDERS)[Provider]["connectsBy"] extends Way
    ? Provider
    : never;
}[StorageProvider];
export type CredentialProvider = ConnectedBy<"credentials">;

export type ProviderSetting = (typeof CLOUD_PROVIDERS)[StorageProvider]["setting"];

export const STORAGE_PROVIDERS = Object.keys(CLOUD_PROVIDERS) as StorageProvider[];

export const isStorageProvider = (damType: unknown): damType is StorageProvider =>
  STORAGE_PROVIDERS.some((provider) => provider === damType);

export const isCredentialProvider = (provider: StorageProvider): provider is CredentialProvider =>
  CLOUD_PROVIDERS[provider].connectsBy === "credentials";

/** The provider that a file came from, also when it is presented from a channel; null for local files. */
export function cloudProviderOf(
  file: { damType: DamType; sourceDamType?: DamType } | null | undefined,
): StorageProvider | null {
  const origin = file?.damType === DamType.MEDIAPACKAGE ? file.sourceDamType : file?.damType;
  return isStorageProvider(origin) ? origin : null;
}
