/** Socket.IO's send buffer: packets emitted while disconnected, with the event's name and its arguments. */
export interface BufferingSocket {
  readonly sendBuffer?: { data?: unknown[] }[];
}

/**
 * Removes an event from the send buffer. Otherwise Socket.IO would deliver it on reconnecting, however late. Does
 * nothing once it has been sent.
 */
export function withdraw({ sendBuffer = [] }: BufferingSocket, payload: object): void {
  const index = sendBuffer.findIndex(({ data }) => data?.[1] === payload);
  if (index >= 0) sendBuffer.splice(index, 1);
}
