import { expect, test } from "vitest";
import type { WorkspaceListEntry } from "../api/workspacesApi";
import { switcherEntries, withPersonalWorkspace } from "./switcherEntries";

const entry = (slug: string, more: object = {}) =>
  ({
    slug,
    type: slug === "me" ? "personal" : "org",
    status: "active",
    role: "member",
    ...more,
  }) as WorkspaceListEntry;
const slugs = (list: readonly WorkspaceListEntry[]) => list.map(({ slug }) => slug).join(" ");
const [me, acme, unfinished] = [
  entry("me"),
  entry("acme"),
  entry("new", { role: "owner", status: "pending_setup" }),
];
const own = entry("own", { role: "owner" });

test.each([
  [[acme], "acme", "me acme"],
  [[me, acme, unfinished], "me acme", "me acme"],
  [[me, acme, own], "acme own", "acme own"],
  [[], "", ""],
])("of %j the room offers %j and the portal %j", (list, room, portal) => {
  expect(slugs(switcherEntries(list))).toBe(room);
  expect(slugs(switcherEntries(withPersonalWorkspace(list)))).toBe(portal);
});
