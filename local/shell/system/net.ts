/*
 * Makes HTTP requests through Node in the shape of Electron's net module. request gives an emitter
 * for callers that follow events, fetchBySystem a standard Response with the default session's
 * cookies. Both let agentFor choose the agent, and both turn Node's error codes into Chromium's
 * names.
 */
import { EventEmitter } from "node:events";
import http, { type IncomingMessage, type RequestOptions } from "node:http";
import https from "node:https";
import { networkInterfaces } from "node:os";
import { buffer } from "node:stream/consumers";
import type { Partition } from "./partition";
import { defaultSession } from "./session";
import { agentFor } from "./systemNetwork";
import { SystemWebSocket } from "./systemWebSocket";

/**
 * A code that is not listed becomes "net::ERR_FAILED"; ECONNREFUSED becomes
 * "net::ERR_CONNECTION_REFUSED".
 */
const NET_ERRORS: Record<string, string> = {
  ECONNREFUSED: "ERR_CONNECTION_REFUSED",
  ECONNRESET: "ERR_CONNECTION_RESET",
  ENOTFOUND: "ERR_NAME_NOT_RESOLVED",
  ETIMEDOUT: "ERR_TIMED_OUT",
  EPROXY: "ERR_TUNNEL_CONNECTION_FAILED",
  SELF_SIGNED_CERT_IN_CHAIN: "ERR_CERT_AUTHORITY_INVALID",
  UNABLE_TO_GET_ISSUER_CERT_LOCALLY: "ERR_CERT_AUTHORITY_INVALID",
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: "ERR_CERT_AUTHORITY_INVALID",
};

/** Electron reports Chromium's names, and applications recognise a network error by their prefix. */
const netErrorText = ({ code = "" }: NodeJS.ErrnoException) => `net::${NET_ERRORS[code] ?? "ERR_FAILED"}`;

/** As much of Electron's `ClientRequest` as the update client uses. */
function request({ session, ...options }: RequestOptions & { session?: Partition }) {
  const events = new EventEmitter();
  let isAborted = false;
  // The result also picks the module: https with an agent, http without one. An agent among the
  // caller's options takes precedence, as they are spread last.
  const agent = agentFor(options.protocol);
  const outgoing = (agent ? https : http).request({ agent, ...options }, (response) => {
    // Placed before the caller's own listeners, so that they already read the translated message.
    response.prependListener("error", (error) => {
      error.message = netErrorText(error);
    });
    const { statusCode, headers } = response;
    // emit returns true only if somebody listens. A 302 with a location therefore goes to the
    // "redirect" listeners, or arrives as an ordinary response when there are none.
    const isFollowed = headers.location && events.emit("redirect", statusCode, "GET", headers.location);
    if (!isFollowed) events.emit("response", response);
  });
  // Kept in the session until it closes, so that closeAllConnections can destroy what is still
  // running.
  session?.requests.add(outgoing.on("close", () => session.requests.delete(outgoing)));
  outgoing.on("error", (error) => {
    if (!isAborted) events.emit("error", new Error(netErrorText(error)));
  });
  return Object.assign(events, {
    end: (body?: string | Buffer) => outgoing.end(body),
    abort() {
      // Set before destroy, because the error that destroy can cause is the caller's own doing and
      // is not reported.
      isAborted = true;
      outgoing.destroy();
    },
  });
}

async function readResponse(response: IncomingMessage): Promise<Response> {
  const { statusCode: status = 0, headers } = response;
  const body = new Uint8Array(await buffer(response));
  // A header that Node gives as a list, such as set-cookie, becomes one text joined by commas.
  const entries = Object.entries(headers).map(([name, value]): [string, string] => [name, String(value)]);
  // Response refuses any body, even an empty one, with a status such as 204 or 304, hence the
  // null.
  return new Response(body.length > 0 ? body : null, { status, headers: entries });
}

/** With the session's cookies, unless told. As in Chromium they take the place of those that the caller set. */
async function fetchBySystem(input: string, init?: RequestInit): Promise<Response> {
  const request = new Request(input, init);
  const { url, method, headers, signal, credentials } = request;
  const cookies = credentials === "omit" ? [] : await defaultSession.cookies.get({ url });
  if (cookies.length > 0) {
    headers.set("cookie", cookies.map(({ name, value }) => `${name}=${value}`).join("; "));
  }
  const body = Buffer.from(await request.arrayBuffer());
  return new Promise((resolve, reject) => {
    const agent = agentFor(new URL(url).protocol);
    (agent ? https : http)
      .request(url, { method, headers: Object.fromEntries(headers), signal, agent })
      .on("response", (response) => readResponse(response).then(resolve, reject))
      .on("error", (error) => reject(signal.aborted ? signal.reason : new Error(netErrorText(error))))
      .end(body);
  });
}

/**
 * isOnline needs just one address that is not loopback; it does not test whether a server can be
 * reached.
 */
export const net = {
  isOnline: (): boolean =>
    Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal)),
  request,
  fetch: fetchBySystem,
  WebSocket: SystemWebSocket,
};
