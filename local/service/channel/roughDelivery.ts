import type { Roughness } from "../core/roughness";
import type { Connection } from "./eventChannel";

const LATEST_MS = 1_500;
/** By then a node that has just started knows all seats. */
const FORGETFUL_MS = 6_000;
/** A replaced presentation that has no successor by then is reported as stopped after all. */
const SUCCESSOR_MS = 6_000;
/** Their order explains most of what a page then shows. */
const LOGGED = ["stream-started", "stream-stopped", "streams-sync"];

type Payload =
  | {
      roomId?: string | null;
      userId?: string;
      publisherId?: string;
      reason?: string;
      streams?: { roomId: string }[];
    }
  | null
  | undefined;

export type RoughDelivery = ReturnType<typeof roughDelivery>;

const wait = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms).unref());

/** Order is kept only among events about the same subject. */
function subjectOf(event: string, payload: Payload): string {
  if (event.startsWith("pin-")) return "pin";
  return payload?.roomId ?? payload?.userId ?? event;
}

/** Lies between the service and one page's connection. */
export function roughDelivery(
  roughness: Roughness,
  { caller, send: deliver, dismiss }: Connection,
  latestMs = LATEST_MS,
) {
  const recipient = caller.name;
  const random = roughness.randomFor(recipient);
  const log = (text: string) => console.log(`  [rough] ${recipient}: ${text}`);
  /** Half of everything arrives at once. */
  const travel = () => wait(roughness.has("late") ? Math.max(0, random() * 2 - 1) * latestMs : 0);
  const openedAt = Date.now();
  const lastOf = new Map<string, Promise<unknown>>();
  /** By presenter. */
  const replaced = new Map<string, { roomId: unknown; tell: () => void }>();

  const send = (event: string, payload: Payload) => {
    const subject = subjectOf(event, payload);
    // Too few refusals are sent for chance to repeat one.
    const chance = event.endsWith("-error") ? 1 : 0.15;
    const copies = roughness.has("twice") && random() < chance ? 2 : 1;
    for (let copy = 0; copy < copies; copy += 1) {
      const arrival = Promise.all([lastOf.get(subject), travel()]).then(() => {
        if (LOGGED.includes(event)) log(`${event} ${roomsOf(payload)}`);
        deliver(event as never, payload as never);
      });
      lastOf.set(subject, arrival);
    }
  };

  const holdBack = (presenterId: string, event: string, payload: Payload) => {
    const held = { roomId: payload?.roomId, tell: () => send(event, payload) };
    replaced.set(presenterId, held);
    void wait(SUCCESSOR_MS).then(() => {
      if (replaced.get(presenterId) !== held) return;
      replaced.delete(presenterId);
      held.tell();
    });
  };

  const dismissal = setTimeout(
    () => {
      if (!roughness.has("dismiss")) return;
      log("is dismissed");
      dismiss();
    },
    15_000 + random() * 60_000,
  ).unref();

  return {
    send(event: string, given: unknown) {
      const payload = given as Payload;
      if (roughness.has("room") && event === "stream-stopped" && payload?.reason === "superseded") {
        return holdBack(payload.publisherId ?? "", event, payload);
      }
      send(event, payload);
      const presenterId = payload?.userId ?? "";
      const former = event === "stream-started" ? replaced.get(presenterId) : undefined;
      if (!former) return;
      replaced.delete(presenterId);
      const isTold = random() < 0.5;
      log(`${former.roomId} became ${payload?.roomId}, its end is told ${isTold ? "late" : "never"}`);
      if (isTold) void wait(latestMs * (1 + random())).then(former.tell);
    },
    /** Delivers the reply to an event of the page. */
    reply: (answer: () => void) => void travel().then(answer),
    /** Whether the node doesn't know the presenter's seat now. */
    isSeatUnknown: () => roughness.has("forget") && Date.now() - openedAt < FORGETFUL_MS && random() < 0.3,
    /** Resolves when everything that was sent until now has arrived. */
    settled: () => Promise.all(lastOf.values()),
    close: () => clearTimeout(dismissal),
  };
}

const roomsOf = (payload: Payload) =>
  payload?.roomId ?? JSON.stringify(payload?.streams?.map(({ roomId }) => roomId));
