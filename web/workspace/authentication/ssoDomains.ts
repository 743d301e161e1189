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

/** Also true for "example.co.uk": which endings are public isn't known here. */
export const isSubdomain = (domain: string) => domain.split(".").length > 2;

/** DNS hosts append the domain themselves, so they want the record's name without it. */
export function relativeRecordName({ domain, record }: SsoDomainPreview): string {
  const name = record?.name ?? "";
  return name.endsWith(`.${domain}`) ? name.slice(0, -domain.length - 1) : name;
}

const CHECK_ADVICE: Record<string, string> = {
  token_mismatch: "The record has another value. Open “Re-verify domain” and copy the value again.",
  dns_error: "The domain's DNS doesn't answer. Try again later.",
  expired: "That took too long. Remove the domain and add it again.",
  conflict: "Another workspace has verified this domain. If it is yours, contact support.",
};

/** What to do after a check that has not verified the domain. */
export const checkAdvice = (result: string | null | undefined) =>
  CHECK_ADVICE[result ?? ""] ??
  "Its DNS record isn’t visible yet, which can take some hours. Try again later from the list of domains.";

/** Returns the text of the setup tab's failure report, or undefined for any other message. */
export function parseSetupFailure(
  { origin, data }: Pick<MessageEvent, "origin" | "data">,
  ownOrigin: string,
): string | undefined {
  if (origin !== ownOrigin || data?.type !== SSO_SETUP_FAILED) return undefined;
  return typeof data.message === "string" ? data.message : "";
}
