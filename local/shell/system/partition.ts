import type { ClientRequest } from "node:http";

/** A session of its own, as far as `net.request` needs one. */
export class Partition {
  readonly requests = new Set<ClientRequest>();

  async closeAllConnections(): Promise<void> {
    for (const outgoing of this.requests) outgoing.destroy();
  }
}
