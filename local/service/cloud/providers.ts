import { z } from "zod";
import { DamType } from "../../../web/stores/vocabulary";

export const PROVIDER_NAMES = {
  [DamType.FRAMEIO]: "Frame.io",
  [DamType.BOX]: "Box",
  [DamType.ICONIK]: "Iconik",
  [DamType.FLOWPT]: "Flow Production Tracking",
} as const;
export type Provider = keyof typeof PROVIDER_NAMES;

export const PROVIDERS = Object.keys(PROVIDER_NAMES) as [Provider, ...Provider[]];
export const ProviderInput = z.enum(PROVIDERS);

/** A provider's own site for a file: its notes, and under "/content" its bytes. */
export const fileSitePath = (provider: Provider, fileId: string) => `/${provider}/files/${fileId}`;
