import { z } from "zod";
import { STORAGE_PROVIDERS } from "../../../web/stores/cloudProviders";
import type { StorageProvider } from "../../../web/stores/vocabulary";

export type Provider = StorageProvider;

export const ProviderInput = z.enum(STORAGE_PROVIDERS as [Provider, ...Provider[]]);

/** A provider's own site for a file: its notes, and under "/content" its bytes. */
export const fileSitePath = (provider: Provider, fileId: string) => `/${provider}/files/${fileId}`;
