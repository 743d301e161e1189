import { SLUG_REQUIRED_MESSAGE, sanitizeSlugInput, slugify, validateSlug } from "../../account/workspaceSlug";

export interface Settings {
  name: string;
  slug: string;
}

export interface SettingsDraft extends Settings {
  /** The slug was chosen by hand; otherwise it follows the name. */
  isSlugCustomized: boolean;
}

export function startDraft({ name, slug }: Settings): SettingsDraft {
  return { name, slug, isSlugCustomized: slugify(name) !== "" && slugify(name) !== slug };
}

export function withName(draft: SettingsDraft, name: string, saved: Settings): SettingsDraft {
  return { ...draft, name, slug: draft.isSlugCustomized ? draft.slug : slugify(name) || saved.slug };
}

export function withSlug(draft: SettingsDraft, typed: string): SettingsDraft {
  const slug = sanitizeSlugInput(typed);
  return { ...draft, slug, isSlugCustomized: slug !== slugify(draft.name) };
}

/** A slug's problem is shown under the field that caused it. A saved slug is never questioned. */
export function checkDraft({ name, slug, isSlugCustomized }: SettingsDraft, saved: Settings) {
  const isSlugChanged = slug !== saved.slug;
  const slugProblem = isSlugChanged ? (slug ? validateSlug(slug) : SLUG_REQUIRED_MESSAGE) : null;
  const isBlank = name.trim() === "";
  const followsName = !isSlugCustomized && !isBlank;

  let nameError: string | null = null;
  if (isBlank && name !== saved.name) nameError = "Workspace name is required.";
  else if (followsName && slugProblem) {
    nameError = `This name can't be used as the workspace URL. ${slugProblem} Edit the Workspace URL below.`;
  }

  return {
    nameError,
    nameNote:
      !nameError && followsName && slugify(name) === ""
        ? "This name has no letters or numbers, so the workspace URL is unchanged."
        : null,
    slugError: isSlugCustomized ? slugProblem : null,
    slugNote:
      isSlugChanged && !slugProblem
        ? "Changing this updates your workspace link — existing links will stop working."
        : null,
    canSave: (isSlugChanged || name !== saved.name) && !nameError && !slugProblem,
  };
}
