import { EventEmitter } from "node:events";
import http, { type ClientRequest, type RequestOptions } from "node:http";
import https from "node:https";
import { networkInterfaces } from "node:os";

const NET_ERRORS: Record<string, string> = {
  ECONNREFUSED: "ERR_CONNECTION_REFUSED",
  ECONNRESET: "ERR_CONNECTION_RESET",
  ENOTFOUND: "ERR_NAME_NOT_RESOLVED",
  ETIMEDOUT: "ERR_TIMED_OUT",
};

/** Electron reports Chromium's names, and applications recognise a network error by their prefix. */
const netErrorText = ({ code = "" }: NodeJS.ErrnoException) => `net::${NET_ERRORS[code] ?? "ERR_FAILED"}`;

/** A session of its own, as far as `net.request` needs one. */
export class Partition {
  readonly requests = new Set<ClientRequest>();

  async closeAllConnections(): Promise<void> {
    for (const outgoing of this.requests) outgoing.destroy();
  }
}

/** As much of Electron's `ClientRequest` as the update client uses. */
function request({ session, ...options }: RequestOptions & { session?: Partition }) {
  const events = new EventEmitter();
  let isAborted = false;
  const outgoing = (options.protocol === "https:" ? https : http).request(options, (response) => {
    response.prependListener("error", (error) => {
      error.message = netErrorText(error);
    });
    const { statusCode, headers } = response;
    const isFollowed = headers.location && events.emit("redirect", statusCode, "GET", headers.location);
    if (!isFollowed) events.emit("response", response);
  });
  session?.requests.add(outgoing.on("close", () => session.requests.delete(outgoing)));
  outgoing.on("error", (error) => {
    if (!isAborted) events.emit("error", new Error(netErrorText(error)));
  });
  return Object.assign(events, {
    end: (body?: string | Buffer) => outgoing.end(body),
    abort() {
      isAborted = true;
      outgoing.destroy();
    },
  });
}

export const net = {
  isOnline: (): boolean =>
    Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal)),
  request,
};
