import { browserStorage } from "../platform/browserStorage";
import { onNextUser } from "./formerUser";
import { atom, sharedStore } from "./sharedStore";
import { provideSignOutCleaner } from "./signOutCleaners";
import { ORGANIZATION_IDS_KEY } from "./vocabulary";

type OrganizationIds = Readonly<Record<string, string>>;

function readOrganizationIds(): OrganizationIds {
  try {
    return { ...JSON.parse(browserStorage.read(ORGANIZATION_IDS_KEY) ?? "{}") };
  } catch {
    return {};
  }
}

/** By every slug that the user's organisations have had here. */
const organizationIdsAtom = atom(readOrganizationIds());
const forget = () => sharedStore.set(organizationIdsAtom, {});
provideSignOutCleaner("workspaceNames", forget);
onNextUser(forget);

/** To be called with each new list of workspaces, before anything looks for a stored slug in it. */
export function rememberOrganizations(
  list: readonly { slug: string; organization?: { id: string } | null }[],
): void {
  const listed = list.flatMap(({ slug, organization }) => (organization ? [[slug, organization.id]] : []));
  const ids = { ...sharedStore.get(organizationIdsAtom), ...Object.fromEntries(listed) };
  sharedStore.set(organizationIdsAtom, ids);
  browserStorage.write(ORGANIZATION_IDS_KEY, JSON.stringify(ids));
}

/** Whether two slugs name one workspace. An admin can change its slug, and pages store things by it. */
export const isSameWorkspaceAtom = atom((get) => {
  const ids = get(organizationIdsAtom);
  return (slug: string, other: string) =>
    slug === other || (ids[slug] !== undefined && ids[slug] === ids[other]);
});
