/** Milliseconds since the epoch on the high-resolution clock, which the page and its workers share. */
export const wallNowMs = () => performance.timeOrigin + performance.now();
