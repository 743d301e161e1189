/*
 * Plays the meeting clients' side for the host pages, with one meeting in memory for each client.
 * A page joins by opening an event stream and leaves when that stream closes; its POST requests
 * change the meeting or obtain grants, and the results that concern others go out over the open
 * streams. Each request carries the page's whole setup in its query, so no session ties a POST to
 * a stream. Changes in the Zoom meeting are also reported to the service.
 */
import { randomUUID } from "node:crypto";
import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import { readInput } from "../service/core/readInput";
import type { Service } from "../service/service";
import type { HostClient, HostEvent, HostSetup, Stage } from "./hostProtocol";

/** Zoom's are base64 and Meet's are resource names: both hold characters that a URL must escape. */
const MEETING_IDS: Record<HostClient, string> = { zoom: "de/mo+Zg==", teams: "Demo1", meet: "spaces/demo" };

export const ClientParam = z.object({ client: z.enum(["zoom", "teams", "meet"]) });

/**
 * Any text counts as true, even "0" or "false"; a flag is off when its parameter is absent.
 */
const flag = z.string().optional().transform(Boolean);
const SetupQuery = z.object({
  /** An account's e-mail address, or the name of somebody without one. */
  as: z.string().trim().min(1).max(100),
  silent: flag,
  refuse: z.string().optional(),
  consent: flag,
  lacksApp: flag,
  scopeMissing: flag,
  iPad: flag,
  capture: flag,
});

/**
 * Both the event stream and the actions read the setup here, so the same query gives the same
 * participant in each.
 */
export function readSetup({ params, query }: FastifyRequest, people: Service["people"]): HostSetup {
  const { client } = readInput(ClientParam, params);
  const input = readInput(SetupQuery, query);
  // The participant's id derives from the client and the given name alone: "Ada" in Zoom is
  // "zoom-416461". Two pages opened with the same name are therefore one participant.
  return {
    client,
    meetingId: MEETING_IDS[client],
    participantId: `${client}-${Buffer.from(input.as).toString("hex")}`,
    name: people.byEmail(input.as)?.name ?? input.as,
    email: input.as.includes("@") ? input.as : "",
    isSilent: input.silent,
    refusedCall: input.refuse,
    asksConsent: input.consent,
    lacksApp: input.lacksApp,
    isScopeMissing: input.scopeMissing,
    isOnIPad: input.iPad,
    allowsCapture: input.capture,
  };
}

interface HostMeeting {
  stage: Stage | null;
  /** In the order of arrival: the first is the host. */
  pages: Set<HostSetup & { send(event: HostEvent): void }>;
}

/** The clients' own servers: one meeting for each client, shared by its host pages. */
export function hostMeetingRoutes(app: FastifyInstance, { people, clientGrants, meetings }: Service) {
  const empty = (): HostMeeting => ({ stage: null, pages: new Set() });
  const hosted: Record<HostClient, HostMeeting> = { zoom: empty(), teams: empty(), meet: empty() };

  // A set keeps the order of insertion, so when the first page closes, the next one's participant
  // becomes the host. The comparison goes by participant, which makes a second page of the host a
  // host too.
  const roleOf = ({ client, participantId }: HostSetup) =>
    [...hosted[client].pages][0]?.participantId === participantId ? "host" : "attendee";

  /** Only Zoom tells the service who is in its meeting. */
  const reportZoomParticipants = () => {
    // Keyed by participant, so somebody with two pages open is reported once.
    const participants = new Map([...hosted.zoom.pages].map((page) => [page.participantId, page]));
    meetings.participants.setHostMeeting(
      MEETING_IDS.zoom,
      [...participants.values()].map((page) => ({
        participantUUID: page.participantId,
        screenName: page.name,
        isGuest: !page.email,
        role: roleOf(page),
      })),
    );
  };

  app.get("/hosts/:client/events", (request, reply) => {
    const setup = readSetup(request, people);
    const meeting = hosted[setup.client];
    // Fastify must not finish this reply itself; the stream stays open for later events.
    reply.hijack();
    reply.raw.writeHead(200, { "content-type": "text/event-stream", "cache-control": "no-store" });
    const page = {
      ...setup,
      send: (event: HostEvent) => void reply.raw.write(`data: ${JSON.stringify(event)}\n\n`),
    };
    // The page is added before the report, or the newcomer would be missing from it. It also gets
    // the current stage, which may have started before it came.
    meeting.pages.add(page);
    page.send({ type: "stage", stage: meeting.stage });
    if (setup.client === "zoom") reportZoomParticipants();
    reply.raw.once("close", () => {
      meeting.pages.delete(page);
      // The stage ends with the last page, so whoever comes next finds an empty meeting.
      if (meeting.pages.size === 0) meeting.stage = null;
      if (setup.client === "zoom") reportZoomParticipants();
    });
  });

  const action = (name: string, run: (setup: HostSetup, body: unknown) => object) =>
    app.post(`/hosts/:client/${name}`, async (request) => run(readSetup(request, people), request.body));

  action("stage", ({ client, participantId }, body) => {
    // A path needs a slash and then a lowercase letter, so "//host" does not match; null ends the
    // stage.
    const { path } = readInput(
      z.object({
        path: z
          .string()
          .regex(/^\/[a-z]/)
          .nullable(),
      }),
      body,
    );
    const meeting = hosted[client];
    // Every start gets a new id, so pages can tell a second start of the same path from the first.
    meeting.stage = path ? { id: randomUUID(), path, startedBy: participantId } : null;
    for (const page of meeting.pages) page.send({ type: "stage", stage: meeting.stage });
    return {};
  });
  action("invitation", ({ client, name }, body) => {
    const { to } = readInput(z.object({ to: z.array(z.string()).optional() }), body);
    for (const page of hosted[client].pages) {
      // Without a list of recipients, the invitation reaches every page, the sender's included.
      if (!to || to.includes(page.participantId)) page.send({ type: "invitation", from: name });
    }
    return {};
  });
  action("role", (setup) => ({ role: roleOf(setup) }));
  action("context", ({ participantId }) => ({ context: clientGrants.newZoomContext(participantId) }));
  action("token", ({ email }) => ({ token: clientGrants.teamsTokens.issue({ email }) }));
  action("authorization", ({ email, isScopeMissing }, body) => {
    // The challenge is stored with the code that is issued for it, along with the account and its
    // missing scope.
    const { codeChallenge } = readInput(z.object({ codeChallenge: z.string() }), body);
    return { code: clientGrants.zoomCodes.issue({ email, codeChallenge, isScopeMissing }) };
  });

  // Registered once for all pages; each open Zoom page of that participant hears of the sign-in.
  clientGrants.onBrowserSignIn((participantId) => {
    for (const page of hosted.zoom.pages) {
      if (page.participantId === participantId) page.send({ type: "signed-in-browser" });
    }
  });
}
