import { isStorageProvider } from "../../stores/cloudProviders";
import { ProviderIcon } from "../../ui/ProviderIcon";

/** The provider's sign for a tile's corner; nothing for sources that come from no provider. */
export function ProviderSourceIcon({ source }: { source: string }) {
  return isStorageProvider(source) ? <ProviderIcon provider={source} /> : null;
}
