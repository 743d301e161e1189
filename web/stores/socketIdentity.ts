/** Lets requests name the page's event-channel connection without knowing the channel itself. */
let readSocketId: () => string | undefined = () => undefined;

export function provideSocketId(read: () => string | undefined): void {
  readSocketId = read;
}

export function currentSocketId(): string | undefined {
  return readSocketId();
}
