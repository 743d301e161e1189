import { expect, test } from "vitest";
import type { WorkspaceListEntry } from "../api/workspacesApi";
import {
  defaultWorkspaceSlug,
  ONBOARDING_PATH,
  pickLandingWorkspacePath,
  resolveWorkspaceSlug,
} from "./workspaceSelection";

function workspace(slug: string, more: Partial<WorkspaceListEntry> = {}): WorkspaceListEntry {
  const type = slug === "me" ? "personal" : "org";
  return { slug, type, label: slug, role: "member", status: "active", canPublish: true, ...more };
}
const me = workspace("me", { role: null });
const mute = workspace("mute", { canPublish: false });
const [acme, bolt] = [workspace("acme"), workspace("bolt")];
const own = workspace("own", { role: "owner" });
const unfinished = workspace("new", { role: "owner", status: "pending_setup" });

test.each<
  [rule: string, stored: string | null, list: WorkspaceListEntry[] | undefined, slug: string, last?: string]
>([
  ["while the list loads the choice holds", "acme", undefined, "acme"],
  ["nothing remembered and nothing listed is the personal one", null, [], "me"],
  ["an owner who remembers the personal one works in the organisation", "me", [me, acme, own], "own"],
  ["an owner works in the personal one while the organisation is being set up", "me", [me, unfinished], "me"],
  ["a listed choice holds", "bolt", [me, acme, bolt], "bolt"],
  ["a choice that is gone gives the only publishable one", "gone", [me, acme, mute], "acme"],
  ["a choice that isn't the user's gives the one of before", "gone", [me, acme, bolt], "bolt", "bolt"],
  ["several organisations give the personal one", null, [me, acme, bolt], "me"],
  ["organisations that cannot publish do not count", null, [mute, me], "me"],
])("%s", (_rule, stored, list, slug, last) => expect(resolveWorkspaceSlug(stored, list, last)).toBe(slug));

test("without a personal workspace the first listed one is taken", () => {
  expect(defaultWorkspaceSlug([acme, bolt])).toBe("acme");
});

test.each<
  [rule: string, list: WorkspaceListEntry[], last: string | null, excluded: string[], path: string | null]
>([
  ["setting up an own organisation comes first", [me, acme, unfinished], "acme", [], ONBOARDING_PATH],
  ["then the last one used", [me, own, acme], "acme", [], "/workspaces/acme"],
  [
    "the own organisation follows when the last one used did not open",
    [me, own, acme],
    "acme",
    ["acme"],
    "/workspaces/own",
  ],
  ["then the only organisation", [me, acme], null, [], "/workspaces/acme"],
  ["then the personal one", [acme, bolt, me], null, [], "/workspaces/me"],
  ["without one, the first", [acme, bolt], null, [], "/workspaces/acme"],
  ["nowhere when none opens", [acme], null, ["acme"], null],
])("landing: %s", (_rule, list, last, excluded, path) =>
  expect(pickLandingWorkspacePath(list, last, excluded)).toBe(path),
);
