const MIN_LENGTH = 3;
const MAX_LENGTH = 50;

/** The personal workspace and the words that the portal's own paths use. */
export const RESERVED_SLUGS: readonly string[] = [
  "me",
  "personal",
  "onboarding",
  "overview",
  "members",
  "usage",
  "settings",
  "invitations",
];

export const SLUG_REQUIRED_MESSAGE = "Workspace URL is required.";

/** The first broken rule's message. An empty field has its own message, which the form shows. */
export function validateSlug(slug: string): string | null {
  if (!slug) return null;
  if (slug.length < MIN_LENGTH) return `Must be at least ${MIN_LENGTH} characters.`;
  if (slug.length > MAX_LENGTH) return `Must be ${MAX_LENGTH} characters or fewer.`;
  if (/[^a-z0-9-]/.test(slug)) return "Only lowercase letters, numbers, and hyphens are allowed.";
  if (slug.startsWith("-") || slug.endsWith("-")) return "Cannot start or end with a hyphen.";
  return RESERVED_SLUGS.includes(slug) ? `"${slug}" is reserved. Please choose another.` : null;
}

/** For every keystroke: a hyphen at the end stays, since more may follow it. */
export function sanitizeSlugInput(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, "")
    .slice(0, MAX_LENGTH);
}

export function slugify(name: string): string {
  return name
    .toLowerCase()
    .trim()
    .replace(/[^a-z0-9]+/g, "-")
    .slice(0, MAX_LENGTH)
    .replace(/^-+|-+$/g, "");
}
