import { type Gateway, startGateway } from "./startGateway";

/** The media gateway: one that is given, or one of our own that starts when it is first needed. */
export function openGatewayAccess(given?: Gateway) {
  let own: Promise<Gateway> | undefined;
  return {
    get(): Promise<Gateway> {
      if (given) return Promise.resolve(given);
      own ??= startGateway().catch((error) => {
        own = undefined;
        throw error;
      });
      return own;
    },
    /** Only if it runs: ending a room that no gateway holds needs none. */
    running: (): Promise<Gateway | undefined> =>
      given ? Promise.resolve(given) : (own ?? Promise.resolve(undefined)),
    async stop() {
      // A gateway that failed to start has nothing to stop; the caller already got the error.
      await (await own?.catch(() => undefined))?.stop();
    },
  };
}

export type GatewayAccess = ReturnType<typeof openGatewayAccess>;
