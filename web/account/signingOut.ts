/**
 * Signing out shows the sign-in page first and tells the service last. Until the service knows, it still
 * answers for the former user, and a page that asked meanwhile would sign them straight back in.
 */
let running = 0;
let count = 0;
let waiting: (() => void)[] = [];

/** Called when a sign-out starts; the returned function when the service has been told, or could not be. */
export function beginSignOut(): () => void {
  running += 1;
  count += 1;
  let ended = false;
  return () => {
    if (ended) return;
    ended = true;
    running -= 1;
    if (running > 0) return;
    const released = waiting;
    waiting = [];
    for (const release of released) release();
  };
}

/** Awaited before a sign-in too: the last steps of a sign-out would otherwise end the session that it makes. */
export function signOutSettled(): Promise<void> {
  return running === 0 ? Promise.resolve() : new Promise((resolve) => waiting.push(resolve));
}

/** Asks once no sign-out is running, and asks again when one began before the response came. */
export async function askOutsideSignOut<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    await signOutSettled();
    const before = count;
    try {
      const answer = await ask();
      if (before === count) return answer;
    } catch (error) {
      if (before === count) throw error;
    }
  }
}
