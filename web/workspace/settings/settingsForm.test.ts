import { expect, it } from "vitest";
import { checkDraft, type SettingsDraft, startDraft, withName, withSlug } from "./settingsForm";

type Edit = { name: string } | { slug: string };

function edit(savedSlug: string, edits: Edit[]) {
  const saved = { name: "Northwind Post", slug: savedSlug };
  const draft = edits.reduce<SettingsDraft>(
    (last, one) => ("name" in one ? withName(last, one.name, saved) : withSlug(last, one.slug)),
    startDraft(saved),
  );
  return { slug: draft.slug, ...checkDraft(draft, saved) };
}

const text = (part: string) => expect.stringContaining(part);

it.each<[rule: string, savedSlug: string, edits: Edit[], expected: object]>([
  ["nothing changed, nothing to save", "northwind-post", [], { canSave: false, slugNote: null }],
  [
    "the slug follows the name",
    "northwind-post",
    [{ name: "Northwind Edit" }],
    { slug: "northwind-edit", slugNote: text("links"), canSave: true },
  ],
  [
    "a customised slug stays",
    "northwind",
    [{ name: "Northwind Edit" }],
    { slug: "northwind", slugNote: null, canSave: true },
  ],
  [
    "the name's own slug follows it again",
    "northwind",
    [{ slug: "northwind-post" }, { name: "Kiln" }],
    { slug: "kiln" },
  ],
  [
    "a reserved name is blamed on the name",
    "northwind-post",
    [{ name: "Members" }],
    { nameError: text("is reserved"), slugError: null, canSave: false },
  ],
  [
    "punctuation keeps the slug",
    "northwind-post",
    [{ name: "!!!" }],
    { slug: "northwind-post", nameNote: text("no letters"), canSave: true },
  ],
  [
    "a blank name is refused",
    "northwind-post",
    [{ name: " " }],
    { nameError: "Workspace name is required.", canSave: false },
  ],
  [
    "a typed slug is cleaned, then checked",
    "northwind-post",
    [{ slug: "A_b" }],
    { slug: "ab", nameError: null, slugError: text("at least 3"), canSave: false },
  ],
  [
    "an empty slug is refused",
    "northwind-post",
    [{ slug: "" }],
    { slugError: "Workspace URL is required.", canSave: false },
  ],
])("%s", (_rule, savedSlug, edits, expected) => expect(edit(savedSlug, edits)).toMatchObject(expected));
