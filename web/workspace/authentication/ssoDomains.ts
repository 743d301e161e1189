import type { SsoDomainPreview } from "../../api/workspacesApi";

export const EXAMPLE_DOMAIN = "example.com";
/** The type of the window message by which the setup tab reports a failure to its opener. */
export const SSO_SETUP_FAILED = "sso-setup-failed";

const LABEL = "[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?";
export const SSO_DOMAIN_PATTERN = new RegExp(`^${LABEL}(?:\\.${LABEL})+$`, "i");

export function parseDomain(
  typed: string,
  listed: readonly string[],
): { domain: string } | { error: string } {
  const domain = typed.trim().toLowerCase();
  if (!SSO_DOMAIN_PATTERN.test(domain)) {
    return { error: `Enter a domain like ${EXAMPLE_DOMAIN} — no https://, no path, no email address.` };
  }
  return listed.includes(domain) ? { error: "This workspace has already added that domain." } : { domain };
}

/** DNS hosts append the domain themselves, so they want the record's name without it. */
export function relativeRecordName({ domain, record }: SsoDomainPreview): string {
  const name = record?.name ?? "";
  return name.endsWith(`.${domain}`) ? name.slice(0, -domain.length - 1) : name;
}

/** Returns the text of the setup tab's failure report, or undefined for any other message. */
export function parseSetupFailure(
  { origin, data }: Pick<MessageEvent, "origin" | "data">,
  ownOrigin: string,
): string | undefined {
  if (origin !== ownOrigin || data?.type !== SSO_SETUP_FAILED) return undefined;
  return typeof data.message === "string" ? data.message : "";
}
