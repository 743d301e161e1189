import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import { requireCaller } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { forbidden, notFound, Refusal } from "../core/refusal";
import type { Service } from "../service";

const Audience = z.array(z.enum(["everyone", "admins", "no-one"])).min(1);
const AudiencesInput = z.strictObject({
  pinAudience: Audience,
  drawAudience: Audience,
  presentAudience: Audience,
});
const PersonalInput = z
  .strictObject({
    permissionRole: z.enum(["admin", "viewer"]),
    canPresent: z.boolean(),
    canPinStream: z.boolean(),
    canDraw: z.boolean(),
  })
  .partial();
const ListInput = z.object({
  pType: z.enum(["publisher", "viewer", "awaiting", "all"]).default("all"),
  search: z.string().default(""),
  limit: z.coerce.number().int().min(1).default(10),
  offset: z.coerce.number().int().min(0).default(0),
});

type MeetingRoute = { Params: { meetingId: string } };
type PersonRoute = { Params: { meetingId: string; personId: string } };

export function meetingRoutes(app: FastifyInstance, { sessions, meetings }: Service) {
  const { attendance, book, participants, streams, forensicWatermarks } = meetings;
  const asPerson = (caller: { id: string; kind: string }) => ({
    id: caller.id,
    isGuest: caller.kind === "guest",
  });

  const requireAdmin = (request: FastifyRequest, meetingId: string) => {
    const caller = requireCaller(sessions, request);
    if (book.permissions(meetingId, asPerson(caller)).permissionRole !== "admin") {
      throw forbidden("Only the meeting's admins can do this.");
    }
    return caller;
  };
  const attendee = (meetingId: string, personId: string) => {
    const person = attendance.find(meetingId, personId);
    if (person) return person;
    // Whoever has closed the page is listed for as long as others see what they present.
    const isPresenter = streams.inMeeting(meetingId).some(({ userId }) => userId === personId);
    if (!isPresenter) throw notFound("This person isn't in the meeting.");
    return { id: personId, isGuest: false };
  };

  app.get<MeetingRoute>("/api/v1/meeting/:meetingId/permissions/me", async (request) => {
    const person = asPerson(requireCaller(sessions, request));
    const { meetingId } = request.params;
    // The page asks before it joins; the response must not change a moment later.
    book.enter(meetingId, person);
    return book.permissions(meetingId, person);
  });

  app.get<MeetingRoute>("/api/v1/meeting/:meetingId/participants", async (request) => {
    requireCaller(sessions, request);
    return participants.list(request.params.meetingId, readInput(ListInput, request.query));
  });

  app.get<MeetingRoute>("/api/v1/meeting/:meetingId/participants/permissions-config", async (request) => {
    requireCaller(sessions, request);
    return book.audiences(request.params.meetingId);
  });
  app.put<MeetingRoute>("/api/v1/meeting/:meetingId/participants/permissions-config", async (request) => {
    const { meetingId } = request.params;
    requireAdmin(request, meetingId);
    const audiences = readInput(AudiencesInput, request.body);
    participants.applyChange(meetingId, () => book.changeAudiences(meetingId, audiences));
    return audiences;
  });

  app.get<PersonRoute>("/api/v1/meeting/:meetingId/participants/:personId/permissions", async (request) => {
    const { meetingId, personId } = request.params;
    requireCaller(sessions, request);
    return book.permissions(meetingId, attendee(meetingId, personId));
  });
  app.put<PersonRoute>("/api/v1/meeting/:meetingId/participants/:personId/permissions", async (request) => {
    const { meetingId, personId } = request.params;
    requireAdmin(request, meetingId);
    const change = readInput(PersonalInput, request.body);
    const person = attendee(meetingId, personId);
    if (person.isGuest && (change.permissionRole === "admin" || change.canPresent)) {
      throw forbidden("A guest can't present or be an admin.");
    }
    participants.applyChange(meetingId, () => book.changePerson(meetingId, personId, change));
    return book.permissions(meetingId, person);
  });

  app.get<MeetingRoute>("/api/v1/meeting/:meetingId/watermarks", async (request) => {
    const caller = requireCaller(sessions, request);
    if (caller.kind === "guest") {
      throw new Refusal(403, "forensic_guest_blocked", "Sign in to watch this presentation.");
    }
    return { watermarks: [forensicWatermarks.of(request.params.meetingId, caller.id)] };
  });
}
