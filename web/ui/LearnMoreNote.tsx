import type { ReactNode } from "react";
import { settings } from "../platform/settings";

function SupportLink() {
  if (!settings.supportPageUrl) return null;
  return (
    <a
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
