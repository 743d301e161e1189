type Handler<Payload> = (payload: Payload) => void;

/** Events of a long-lived client. One failing handler is logged and does not stop the others. */
export class LoggedEventEmitter<Events extends object> {
  private readonly eventHandlers = new Map<keyof Events, Set<Handler<never>>>();

  constructor(protected readonly logTag: string) {}

  on<Name extends keyof Events>(event: Name, handler: Handler<Events[Name]>): void {
    const handlers = this.eventHandlers.get(event) ?? new Set();
    this.eventHandlers.set(event, handlers.add(handler));
  }

  off<Name extends keyof Events>(event: Name, handler: Handler<Events[Name]>): void {
    this.eventHandlers.get(event)?.delete(handler);
  }

  removeAllListeners(): void {
    this.eventHandlers.clear();
  }

  protected emit<Name extends keyof Events>(
    event: Name,
    ...[payload]: Events[Name] extends undefined ? [] : [Events[Name]]
  ): void {
    for (const handler of [...(this.eventHandlers.get(event) ?? [])]) {
      try {
        (handler as Handler<Events[Name] | undefined>)(payload);
      } catch (error) {
        console.error(`[${this.logTag}] Error in ${String(event)} handler:`, error);
      }
    }
  }
}
