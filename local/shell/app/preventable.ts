import type { EventEmitter } from "node:events";

export interface PreventableEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

export function createEvent(): PreventableEvent {
  let defaultPrevented = false;
  return {
    get defaultPrevented() {
      return defaultPrevented;
    },
    preventDefault() {
      defaultPrevented = true;
    },
  };
}

/** Raises the event; false when a listener prevented what would follow. */
export function mayGoOn(emitter: EventEmitter, name: string, ...values: unknown[]): boolean {
  const event = createEvent();
  emitter.emit(name, event, ...values);
  return !event.defaultPrevented;
}
