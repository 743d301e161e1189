/** What waits for the connection: packets whose data are the event's name and its arguments. */
export interface BufferingSocket {
  readonly sendBuffer?: { data?: unknown[] }[];
}

/**
 * Takes back an event that nobody wants any more. The socket keeps what is sent while it is disconnected, and would
 * deliver it on reconnecting, however late. Nothing happens when the payload has been sent.
 */
export function withdraw({ sendBuffer = [] }: BufferingSocket, payload: object): void {
  const index = sendBuffer.findIndex(({ data }) => data?.[1] === payload);
  if (index >= 0) sendBuffer.splice(index, 1);
}
