import type { FastifyInstance } from "fastify";
import { type Content, html, linkButton, row, START_PATH, section, sendLocalPage } from "../core/htmlPage";
import type { People, Person } from "../people/people";
import type { Workspaces } from "../workspaces/workspaces";

/** In the order in which a newcomer should try them. */
const SECTIONS = {
  first: "Start here",
  watch: "Watch and review",
  present: "More ways to present",
  hosts: "Inside a meeting client",
  manage: "Workspaces and updates",
};

export interface StartEntry {
  section: keyof typeof SECTIONS;
  title: string;
  /** What to do, in a sentence or two. */
  text: Content;
  /** URLs by button label. */
  links?: Record<string, string>;
}

export type StartPage = ReturnType<typeof startPage>;

const MEETING_PATH = "/web/meeting/demo";

const WITH_DESKTOP: StartEntry[] = [
  {
    section: "first",
    title: "1. Sign in to the desktop window",
    text: html`Use <code>mara@example.com</code>, or an address of your own. The code arrives in the mail box.`,
    links: { "Mail box": "/mail" },
  },
  {
    section: "first",
    title: "2. Open the meeting",
    text: "Sign in with the same address: a presentation goes to the meetings that its presenter has open. Then open the link in a private window too, and join as a guest. A meeting keeps its first person as its admin: as somebody else, write another name at the end of its URL.",
    links: { Meeting: MEETING_PATH },
  },
  {
    section: "first",
    title: "3. Present a window",
    text: 'In the desktop window, press "Present your screen", pick a window and press "Start presenting". Both browser windows show it.',
  },
];

const WITHOUT_DESKTOP: StartEntry[] = [
  {
    section: "first",
    title: "1. Open the meeting",
    text: html`Sign in as <code>mara@example.com</code>, or with an address of your own. The code arrives in the mail box.`,
    links: { Meeting: MEETING_PATH, "Mail box": "/mail" },
  },
  {
    section: "first",
    title: "2. Present from the browser",
    text: 'In the meeting, press "File buffer", add a screenshare or a video file, and press "Start presenting".',
  },
  {
    section: "first",
    title: "3. Watch it",
    text: "Open the meeting in a private window too, and join as a guest.",
    links: { Meeting: MEETING_PATH },
  },
];

/** The page that `npm start` prints: what to try, in which order, and as whom. */
export function startPage(
  app: FastifyInstance,
  deps: { people: People; workspaces: Workspaces; hasDesktopWindow: boolean },
) {
  const entries = [...(deps.hasDesktopWindow ? WITH_DESKTOP : WITHOUT_DESKTOP)];

  app.get(START_PATH, (_request, reply) => {
    const sections = Object.entries(SECTIONS).map(([name, title]) => {
      const rows = entries.filter((entry) => entry.section === name).map(entryRow);
      return rows.length > 0 && section(title, rows);
    });
    const people = deps.people.all().map((person) => personRow(person, deps.workspaces));
    return sendLocalPage(
      reply,
      "What to try",
      "The service, the media gateway and the mail all run on this machine. Nothing leaves it.",
      sections,
      section("People to sign in as", people),
    );
  });

  return { add: (entry: StartEntry) => void entries.push(entry) };
}

function entryRow({ title, text, links = {} }: StartEntry): Content {
  return row(title, text, ...Object.entries(links).map(([label, href]) => linkButton(label, href)));
}

function personRow(person: Person, workspaces: Workspaces): Content {
  const roles = workspaces.all().flatMap(({ name, status, members }) =>
    members
      .filter(({ userId, blockedAt }) => userId === person.id && !blockedAt)
      .map(({ role, portalRoles }) => {
        const place = portalRoles.includes("security_auditor") ? `${role}, auditor` : role;
        return `${name}${status === "active" ? "" : " (to be set up)"}: ${place}`;
      }),
  );
  if (workspaces.ssoConnectionFor(person.email)) roles.push("Uses single sign-on");
  return row(person.name, roles.join(" · ") || "In no workspace", html`<code>${person.email}</code>`);
}
