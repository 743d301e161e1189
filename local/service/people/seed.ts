/*
 * Fills an empty service with sample people and three workspaces: a running team, one whose setup
 * is pending, and one with an enforced single sign-on domain. People are added before the
 * workspaces that refer to them, and ids are fixed so that they come out the same on each fresh
 * start.
 */
import type { MemberRole, Workspaces } from "../workspaces/workspaces";
import type { People, Person } from "./people";

/** The people and workspaces of a fresh service, one for each kind of place a person can have. */
export function seed(people: People, workspaces: Workspaces) {
  // One existing person is enough to skip everything, so a restart with stored data adds nothing
  // twice.
  if (people.all().length > 0) return;

  const owner = people.add("noel@example.com", "Noel Akers", "user_noel");
  const member = people.add("iris@example.com", "Iris Tamm", "user_iris");
  people.add("mara@example.com", "Mara Lind", "user_mara");
  people.add("tess@harbour.example", "Tess Okoro", "user_tess");

  const northlight = workspaces.add(
    owner,
    { name: "Northlight Films", slug: "northlight" },
    "org_northlight",
  );
  const colleague = (name: string, domain = "example.com") => {
    const login = name.split(" ")[0]?.toLowerCase();
    return people.add(`${login}@${domain}`, name, `user_${login}`);
  };
  const team: [Person, MemberRole, string[]?][] = [
    [member, "member"],
    [colleague("Oskar Brandt"), "admin"],
    [colleague("Ada Voss"), "member", ["security_auditor"]],
    [colleague("Priya Raman"), "member"],
  ];
  // Hands the workspace returned by one addMember to the next, so that each call builds on the
  // members added before it.
  team.reduce(
    (workspace, [{ id }, role, portalRoles]) => workspaces.addMember(workspace, id, role, portalRoles),
    northlight,
  );

  const kiln = workspaces.add(
    colleague("Lena Marsh", "kiln.example"),
    { name: "New organisation", slug: "new-organisation" },
    "org_kiln",
  );
  workspaces.addMember(
    { ...kiln, status: "pending_setup" },
    colleague("Theo Quist", "kiln.example").id,
    "member",
  );

  const harbour = workspaces.add(
    people.add("jonas@harbour.example", "Jonas Reef", "user_jonas"),
    { name: "Harbour Post", slug: "harbour-post" },
    "org_harbour",
  );
  // The saved workspace, with its domain and defaults, is what the member is added to. Iris thus
  // belongs to two workspaces, as a member in one and an admin in the other.
  workspaces.addMember(
    workspaces.save({
      ...harbour,
      defaults: { ...harbour.defaults, drmDefault: "always" },
      domains: [
        {
          id: "domain_harbour",
          domain: "harbour.example",
          status: "verified",
          enforced: true,
          autoJoin: true,
          connection: "harbour-sso",
        },
      ],
    }),
    member.id,
    "admin",
  );
}
