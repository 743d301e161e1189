import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import type { Harness } from "../harness";
import { openGatewayRelay } from "./gatewayRelay";
import { makeCertificate } from "./makeCertificate";

/** No name server knows it: only the proxy leads there. */
const GATEWAY_HOST = "gateway.northlight.test";

/**
 * Only an HTTP proxy leads out, and what comes through it bears the company's certificate, which only the system
 * of its computers trusts.
 */
export async function openCompanyNetwork(harness: Harness) {
  const gateway = await harness.service.gateway();
  const certificate = makeCertificate(await harness.temporaryFolder(), GATEWAY_HOST);
  const relay = await openGatewayRelay(gateway.wsUrl, certificate);
  const proxy = createServer().listen(0, "127.0.0.1");
  await once(proxy, "listening");
  proxy.on("connect", ({ url }, near) => {
    if (url !== `${GATEWAY_HOST}:443`) {
      near.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
      return;
    }
    const far = connect(relay.port, "127.0.0.1", () =>
      near.write("HTTP/1.1 200 Connection Established\r\n\r\n"),
    );
    near.pipe(far).pipe(near);
    near.on("error", () => far.destroy());
    far.on("error", () => near.destroy());
  });
  harness.atEnd(() => {
    proxy.close();
    relay.close();
  });
  return {
    relay,
    gatewayUrl: `wss://${GATEWAY_HOST}/janus`,
    /** The settings of a computer in this network. */
    env: {
      SSL_CERT_FILE: certificate.file,
      https_proxy: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    },
  };
}
