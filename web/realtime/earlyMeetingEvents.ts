/** The service sends these right after the connection stands, which may be before anybody on the page listens. */
const HELD_EVENTS = ["permissions-update", "meeting-joined", "pin-room"] as const;
type HeldEvent = (typeof HELD_EVENTS)[number];

type Handler = (payload: unknown) => void;
export interface EventChannelSocket {
  connected: boolean;
  on(event: string, handler: Handler): unknown;
  off(event: string, handler?: Handler): unknown;
}

const isHeld = (event: string): event is HeldEvent => HELD_EVENTS.includes(event as HeldEvent);

/** Keeps the latest early payload of each event for the first listener that comes. */
export function createEarlyMeetingEvents() {
  const held = new Map<HeldEvent, unknown>();
  const consumed = new Set<HeldEvent>();
  let release: (() => void) | undefined;

  const stop = () => {
    release?.();
    release = undefined;
    held.clear();
    consumed.clear();
  };

  return {
    /** Called with every change of the connection. A new connection brings these events anew. */
    follow(socket: EventChannelSocket | null): void {
      if (!socket?.connected) {
        stop();
        return;
      }
      if (release) return;
      const listeners = HELD_EVENTS.map((event): [HeldEvent, Handler] => [
        event,
        (payload) => {
          if (!consumed.has(event)) held.set(event, payload);
        },
      ]);
      for (const [event, listener] of listeners) socket.on(event, listener);
      release = () => {
        for (const [event, listener] of listeners) socket.off(event, listener);
      };
    },

    subscribe(socket: EventChannelSocket, event: string, handler: Handler): void {
      socket.on(event, handler);
      if (!isHeld(event)) return;
      consumed.add(event);
      if (!held.has(event)) return;
      const payload = held.get(event);
      held.delete(event);
      handler(payload);
    },
  };
}
