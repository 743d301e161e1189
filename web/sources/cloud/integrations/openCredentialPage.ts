import { openExternally } from "../../../platform/openExternally";
import { detectPlatform, hostCapabilities } from "../../../platform/platform";
import { settings } from "../../../platform/settings";
import type { CredentialProvider } from "../../../stores/cloudProviders";

const PAGES: Record<CredentialProvider, { url: string; redirect: string }> = {
  iconik: { url: settings.iconikTokensUrl, redirect: "/api/v1/dam/redirect?dest=iconik_tokens" },
  flowpt: { url: settings.flowPtSiteUrl, redirect: "/api/v1/dam/redirect?dest=flowpt" },
};

/** Opens the page on which an administrator makes the credentials. */
export function openCredentialPage(damType: CredentialProvider) {
  const platform = detectPlatform();
  const { url, redirect } = PAGES[damType];
  // A client that opens links by itself takes only those of the application's own domain.
  return openExternally(hostCapabilities().opensLinksItself || !url ? redirect : url, platform);
}
