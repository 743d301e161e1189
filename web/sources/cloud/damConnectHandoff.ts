import { isStorageProvider } from "../../stores/cloudProviders";

/** By the name in the fragment; the service knows the ticket by another one. */
const FIELDS = {
  t: "ticket",
  from: "from",
  nonce: "nonce",
  organizationId: "organizationId",
  zoomUserId: "zoomUserId",
};

export type DamConnectHandoff =
  | { status: "ready"; provider: string; fields: Record<string, string> }
  | {
      status: "refused";
      reason: "returned-after-submit" | "fragment-missing" | "provider-unusable";
      detail?: string;
    };

export function readDamConnectHandoff(hash: string, isSpent: boolean): DamConnectHandoff {
  const fragment = hash.replace(/^#/, "");
  if (!fragment) return { status: "refused", reason: isSpent ? "returned-after-submit" : "fragment-missing" };
  const given = new URLSearchParams(fragment);
  const named = given.get("provider") ?? "";
  const provider = named.toLowerCase();
  if (!isStorageProvider(provider)) {
    return { status: "refused", reason: "provider-unusable", detail: named.slice(0, 32) };
  }
  const fields: Record<string, string> = {};
  for (const [key, name] of Object.entries(FIELDS)) {
    const value = given.get(key);
    if (value) fields[name] = value;
  }
  return { status: "ready", provider, fields };
}
