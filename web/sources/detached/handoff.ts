import type * as z from "zod/mini";
import { combineEnds } from "../../lib/combineEnds";
import { onWindowMessage, postToWindows } from "../../platform/windowChannel";
import type { ServiceEvents } from "../../realtime/events/eventTables";
import { screenshareEvents } from "../../realtime/events/screenshare";
import { hear } from "../../realtime/hear";
import { connectedSocket, getSocket, onEachConnection } from "../../realtime/socket";
import { withdraw } from "../../realtime/withdraw";
import type { StartQuestion } from "../../streaming/seat/askAtStart";

/*
 * Between a meeting and the detached window that captures the screen for it. Each message goes out twice, over a
 * broadcast channel and through the service: a window of another browser hears only the second.
 */

const { toPage } = screenshareEvents;

/** What a message is called on the channel, and as an event of the service. */
const EVENT_OF = {
  "capture-ready": "screenshare-capture-ready",
  "capture-released": "screenshare-capture-released",
  "publish-requested": "screenshare-publish",
  "stop-requested": "screenshare-release",
  "protection-changed": "screenshare-protection-changed",
  "meeting-alive": "meeting-alive",
  "call-ended": "close-all-popups",
} as const satisfies Record<string, keyof typeof toPage>;

/** The meeting's page asks the service to close its windows, and they hear it as another event. */
const SENT_AS = { ...EVENT_OF, "call-ended": "close-popups" } as const;

type HandoffType = keyof typeof EVENT_OF;
type Sent<Type extends HandoffType> = ServiceEvents[(typeof SENT_AS)[Type]];
/** What goes over the channel. The service's event has the same fields, and the type in its name. */
type ScreenshareHandoffMessage<Type extends HandoffType> = { type: Type } & Sent<Type>;
type Payload<Type extends HandoffType> = z.output<(typeof toPage)[(typeof EVENT_OF)[Type]]>;
export type HandoffHandlers = { [Type in HandoffType]?: (payload: Payload<Type>) => void };

/** The detached window could not learn how its share must be protected. */
export const PROTECTION_UNAVAILABLE_REASON = "protection-unavailable";

const HANDOFF_ID_MEMORY = 64;
const pageToken = Math.random().toString(36).slice(2, 10);
let sent = 0;
const nextId = () => `${pageToken}-${++sent}`;

function send<Type extends HandoffType>(type: Type, payload: Sent<Type>, socket = getSocket()): void {
  const message: ScreenshareHandoffMessage<Type> = { type, ...payload };
  postToWindows(message);
  socket?.emit(SENT_AS[type], payload);
}

/**
 * Without a connection only over the channel: the next one announces the capture again, as restored. A pick that arrives
 * late would replace what has gone live meanwhile.
 */
export const announceCaptureReady = (
  label: string | null,
  meetingId?: string,
  hasAudio = false,
  restore?: true,
  question?: Pick<StartQuestion, "title" | "text" | "confirmLabel">,
) =>
  send(
    "capture-ready",
    { label, hasAudio, ...(restore && { restore }), question, id: nextId(), meetingId },
    connectedSocket(),
  );
export const announceCaptureReleased = (meetingId?: string, reason?: string) =>
  send("capture-released", { id: nextId(), meetingId, ...(reason && { reason }) });
/** Returns the function that withdraws a request which still waits for the connection. */
export function requestDetachedPublish(
  meetingId?: string,
  {
    agreedTo = "",
    isReplacement = false,
    protection,
  }: Omit<Sent<"publish-requested">, "id" | "meetingId"> = {},
): () => void {
  const socket = getSocket();
  const request = { id: nextId(), meetingId, agreedTo, isReplacement, protection };
  send("publish-requested", request, socket);
  return () => {
    if (socket) withdraw(socket, request);
  };
}
export const requestDetachedStop = (meetingId?: string) =>
  send("stop-requested", { id: nextId(), meetingId });
/** An older window takes it for a stop, and drops its capture. */
export const declineDetachedStart = (meetingId?: string) =>
  send("stop-requested", { id: nextId(), meetingId, isDeclined: true });
export const announceProtectionChanged = (meetingId?: string) => send("protection-changed", { meetingId });
export const announceCallEnded = (meetingId?: string) => send("call-ended", { meetingId });
export const announceMeetingAlive = (meetingId?: string) => send("meeting-alive", { meetingId });

/** The service closes the windows of a page that has gone, and may notice that only after the next page has come. */
const ALIVE_AGAIN_MS = 5_000;

/** Returns the function that ends it. */
export function keepAnnouncingMeetingAlive(meetingId?: string): () => void {
  const announce = () => announceMeetingAlive(meetingId);
  announce();
  return onEachConnection(({ signal }) => {
    announce();
    const again = setTimeout(announce, ALIVE_AGAIN_MS);
    signal.addEventListener("abort", () => clearTimeout(again));
  });
}

/** Handles the messages for this meeting, each once. Returns the function that ends it. */
export function subscribeHandoff(meetingId: string | undefined, handlers: HandoffHandlers): () => void {
  const delivered: string[] = [];

  function deliver<Type extends HandoffType>(type: Type, payload: Payload<Type>): void {
    if (payload.meetingId && meetingId && payload.meetingId !== meetingId) return;
    const id = "id" in payload ? payload.id : undefined;
    if (id) {
      if (delivered.includes(id)) return;
      delivered.push(id);
      if (delivered.length > HANDOFF_ID_MEMORY) delivered.shift();
    }
    handlers[type]?.(payload);
  }

  const types = Object.keys(handlers) as HandoffType[];
  const endChannel = onWindowMessage((message) => {
    const type = types.find((one) => one === message.type);
    const result = type && toPage[EVENT_OF[type]].safeParse(message);
    if (type && result?.success) deliver(type, result.data as Payload<typeof type>);
  });
  const byEvent = Object.fromEntries(
    types.map((type) => [EVENT_OF[type], (payload: Payload<typeof type>) => deliver(type, payload)]),
  );
  return combineEnds(endChannel, hear(screenshareEvents, byEvent));
}

interface DetachedCaptureHandlers {
  meetingId: string | undefined;
  onReady(label: string | null, hasAudio: boolean, restore: boolean, message: Payload<"capture-ready">): void;
  onReleased(reason?: string): void;
}

/** For the meeting: what its window has captured, and that it has it no more. */
export const onDetachedCapture = ({ meetingId, onReady, onReleased }: DetachedCaptureHandlers) =>
  subscribeHandoff(meetingId, {
    "capture-ready": (message) =>
      onReady(message.label ?? null, message.hasAudio, message.restore === true, message),
    "capture-released": ({ reason }) => onReleased(reason),
  });

/* For the window: what its meeting asks of it. */

type Handler<Type extends HandoffType> = NonNullable<HandoffHandlers[Type]>;

export const onPublishRequested = (handler: Handler<"publish-requested">, meetingId?: string) =>
  subscribeHandoff(meetingId, { "publish-requested": handler });
export const onStopRequested = (handler: Handler<"stop-requested">, meetingId?: string) =>
  subscribeHandoff(meetingId, { "stop-requested": handler });
export const onProtectionChanged = (handler: Handler<"protection-changed">, meetingId?: string) =>
  subscribeHandoff(meetingId, { "protection-changed": handler });
