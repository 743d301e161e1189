import { connect } from "node:net";

const CLIENT_HELLO = [0x000b_006c, 0, 0];
const COMPOSITE = "Composite\0\0\0";
const QUERY_EXTENSION = [0x0005_0062, 9];
const REPLY_BYTES = 32;
const REDIRECT_SUBWINDOWS = 2;
const THREE_WORDS = 3 << 16;

const words = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer);
const padded = (length: number) => Math.ceil(length / 4) * 4;

/**
 * A capture shows black where another window covers the presented one, unless a desktop with effects keeps all
 * windows whole. This makes the X server do so for as long as the process lives. A display that is remote or
 * asks for a key stays as it is.
 */
export function keepCoveredWindows(): void {
  const number = /^:(\d+)/.exec(process.env.DISPLAY ?? "")?.[1];
  if (number === undefined) return;
  const socket = connect(`/tmp/.X11-unix/X${number}`).unref();
  socket.on("error", () => {});
  socket.write(Buffer.concat([words(...CLIENT_HELLO, ...QUERY_EXTENSION), Buffer.from(COMPOSITE)]));

  let received = Buffer.alloc(0);
  let isAsked = false;
  socket.on("data", (chunk: Buffer) => {
    received = Buffer.concat([received, chunk]);
    if (isAsked || received.length < 8) return;
    const [isAccepted] = received;
    const greetingBytes = 8 + received.readUInt16LE(6) * 4;
    if (received.length < greetingBytes + REPLY_BYTES) return;
    isAsked = true;
    const [hasExtension, extension = 0] = received.subarray(greetingBytes + 8);
    if (isAccepted !== 1 || !hasExtension) {
      socket.destroy();
      return;
    }
    // The first screen follows the vendor's name and the list of pixel formats.
    const formats = received[29] ?? 0;
    const root = received.readUInt32LE(40 + padded(received.readUInt16LE(24)) + formats * 8);
    const version = [extension | THREE_WORDS, 0, 4];
    socket.write(words(...version, extension | (REDIRECT_SUBWINDOWS << 8) | THREE_WORDS, root, 0));
  });
}
