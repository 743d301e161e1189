import { readFileSync } from "node:fs";
import http from "node:http";
import https from "node:https";
import type { Duplex } from "node:stream";
import tls from "node:tls";

/**
 * The way to the network that Chromium takes: by the certificates and the proxy of the system, which Node's own
 * `fetch` and the package `ws` know nothing of. On Linux `SSL_CERT_FILE` and `https_proxy` name them.
 */

const SYSTEM_CERTIFICATES = "/etc/ssl/certs/ca-certificates.crt";
/** Chromium never takes the proxy to this machine. */
const LOOPBACK = /^(localhost|.*\.localhost|127(\.\d+){3}|\[?::1\]?)$/;

type Done = (error: Error | null, socket?: Duplex) => void;
type Target = Pick<tls.ConnectionOptions, "host" | "port">;

let certificates: string[] | undefined;

function trustedCertificates(): string[] {
  certificates ??= [...tls.rootCertificates, ...readSystemCertificates()];
  return certificates;
}

function readSystemCertificates(): string[] {
  try {
    return [readFileSync(process.env.SSL_CERT_FILE ?? SYSTEM_CERTIFICATES, "utf8")];
  } catch {
    return [];
  }
}

function proxyTo(host: string): URL | undefined {
  const proxy = process.env.https_proxy ?? process.env.HTTPS_PROXY;
  return proxy && !LOOPBACK.test(host) ? new URL(proxy) : undefined;
}

function openTunnel(
  { host, port }: Target,
  proxy: URL,
  done: (error: Error | null, tunnel?: Duplex) => void,
) {
  const path = `${host}:${port}`;
  http
    .request({ host: proxy.hostname, port: proxy.port, method: "CONNECT", path, headers: { host: path } })
    .on("connect", ({ statusCode }, tunnel) => {
      if (statusCode === 200) done(null, tunnel);
      else done(Object.assign(new Error(`The proxy refused: ${statusCode}`), { code: "EPROXY" }));
    })
    .on("error", done)
    .end();
}

/** Node takes a connection also by the callback, which its types leave out. */
class SystemAgent extends https.Agent {
  override createConnection = ((target: Target, done: Done) => {
    const options = { ...target, ca: trustedCertificates(), servername: target.host };
    const proxy = proxyTo(target.host ?? "");
    if (!proxy) return tls.connect(options);
    openTunnel(target, proxy, (error, socket) => {
      if (!socket) return done(error);
      // Not before the handshake: Node 26 refuses a connection on which the server's reply is already waiting.
      const secured = tls.connect({ ...options, socket }, () => done(null, secured)).on("error", done);
    });
    return undefined;
  }) as never;
}

const secureAgent = new SystemAgent();

/** Only secure URLs leave this machine, and so only they meet a proxy or a foreign certificate. */
export const agentFor = (protocol: string | null | undefined): https.Agent | undefined =>
  protocol === "https:" || protocol === "wss:" ? secureAgent : undefined;
