import { ProviderIcon } from "../../ui/ProviderIcon";

const PROVIDERS = ["box", "iconik", "flowpt", "frameio"] as const;

/** The provider's sign for a tile's corner; nothing for sources that come from no provider. */
export function ProviderSourceIcon({ source }: { source: string }) {
  const provider = PROVIDERS.find((candidate) => candidate === source);
  return provider ? <ProviderIcon provider={provider} /> : null;
}
