/*
 * Builds a self-signed certificate for localhost by hand and puts a TLS server in front of a plain
 * local port. The certificate is nested DER elements, of which `der` writes tag, length and
 * content, and its signature covers the encoded content. The front decrypts each connection and
 * pipes it to the target port and back, and `stop` ends whatever is still open.
 */
import { generateKeyPairSync, randomBytes, sign, X509Certificate } from "node:crypto";
import { once } from "node:events";
import { type AddressInfo, connect, type Socket } from "node:net";
import { createServer } from "node:tls";

export interface Certificate {
  key: string;
  cert: string;
}

/** One DER element, shorter than 64 kB. */
function der(tag: number, ...parts: Buffer[]): Buffer {
  const body = Buffer.concat(parts);
  const size = body.length;
  // A length below 128 is its own byte; a longer one follows a byte that tells how many bytes it
  // takes. So 100 gives `[100]`, 200 gives `[0x81, 200]` and 300 gives `[0x82, 1, 44]`.
  const length = size < 0x80 ? [size] : size < 0x100 ? [0x81, size] : [0x82, size >> 8, size & 0xff];
  return Buffer.concat([Buffer.from([tag, ...length]), body]);
}

const sequence = (...parts: Buffer[]) => der(0x30, ...parts);
const objectId = (hex: string) => der(0x06, Buffer.from(hex, "hex"));
const utcTime = (text: string) => der(0x17, Buffer.from(text));

const ECDSA_WITH_SHA256 = sequence(objectId("2a8648ce3d040302"));
const COMMON_NAME = objectId("550403");
const SUBJECT_ALT_NAME = objectId("551d11");

/** A self-signed certificate for localhost. Node can sign one, but has no call that builds it. */
export function makeCertificate(): Certificate {
  const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
  const localhost = Buffer.from("localhost");
  // Used both as issuer and as subject, which is what makes the certificate self-signed.
  const name = sequence(der(0x31, sequence(COMMON_NAME, der(0x0c, localhost))));
  // Versions count from zero, so 2 means version 3, the one that allows extensions.
  const version3 = der(0xa0, der(0x02, Buffer.from([2])));
  // DER integers are signed. The leading 1 keeps the number positive whatever the random bytes
  // are.
  const serial = der(0x02, Buffer.from([1]), randomBytes(8));
  // The year has two digits here, and 49 is the last that is read as 20xx; 50 would mean 1950.
  const validity = sequence(utcTime("200101000000Z"), utcTime("491231235959Z"));
  const extensions = der(
    0xa3,
    sequence(sequence(SUBJECT_ALT_NAME, der(0x04, sequence(der(0x82, localhost))))),
  );
  const spki = publicKey.export({ type: "spki", format: "der" });
  const content = sequence(version3, serial, ECDSA_WITH_SHA256, name, validity, name, spki, extensions);
  // The leading zero byte says that no bits of the bit string's last byte are unused.
  const signature = der(0x03, Buffer.from([0]), sign("sha256", content, privateKey));
  return {
    key: privateKey.export({ type: "pkcs8", format: "pem" }).toString(),
    cert: new X509Certificate(sequence(content, ECDSA_WITH_SHA256, signature)).toString(),
  };
}

/** Serves a loopback port over TLS too, on a free port. It forwards bytes, so WebSockets pass as well. */
export async function startTlsFront(targetPort: number, certificate: Certificate) {
  const sockets = new Set<Socket>();
  const server = createServer(certificate, (outer) => {
    const inner = connect(targetPort, "127.0.0.1");
    // An error event without a listener would end the whole process, so both sockets have one, and
    // each takes the other down.
    outer.on("error", () => inner.destroy()).on("close", () => inner.destroy());
    inner.on("error", () => outer.destroy());
    outer.pipe(inner).pipe(outer);
  });
  server.on("connection", (socket: Socket) => {
    sockets.add(socket.on("close", () => sockets.delete(socket)));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    origin: `https://localhost:${(server.address() as AddressInfo).port}`,
    stop() {
      // `close` only refuses new connections. Open WebSockets would keep the server alive, so
      // their sockets are destroyed as well.
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
