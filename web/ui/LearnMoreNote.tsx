import type { MouseEvent, ReactNode } from "react";
import { openSupportPage } from "../platform/openExternally";
import { detectPlatform, hostCapabilities } from "../platform/platform";
import { settings } from "../platform/settings";
import { offerLink } from "./offerLink";

async function openThroughClient(): Promise<void> {
  if ((await openSupportPage(detectPlatform())) === "opened") return;
  await offerLink(settings.supportPageUrl, {
    copied: "Paste it into your browser to read more.",
    notCopied: "Open in a browser",
  });
}

function SupportLink() {
  if (!settings.supportPageUrl) return null;
  const open = (event: MouseEvent) => {
    // Elsewhere the link works, and opens the page without access to this one.
    if (!hostCapabilities().opensLinksItself) return;
    event.preventDefault();
    void openThroughClient();
  };
  return (
    <a
      onClick={open}
      href={settings.supportPageUrl}
      target="_blank"
      rel="noreferrer"
      className="font-medium whitespace-nowrap text-accent underline decoration-current/40 underline-offset-3 hover:decoration-current"
    >
      Learn more ↗
    </a>
  );
}

/** Small print that ends with a link to the support page. */
export function LearnMoreNote({ className = "", children }: { className?: string; children: ReactNode }) {
  return (
    <p className={`text-body-xs text-ink-muted ${className}`}>
      {children} <SupportLink />
    </p>
  );
}
