export interface ListenerTarget {
  addEventListener(type: string, listener: (event: Event) => void): unknown;
  removeEventListener(type: string, listener: (event: Event) => void): unknown;
}

/** Adds one listener for each event name. Returns the function that removes them all. */
export function listen(
  target: ListenerTarget,
  listeners: Record<string, (event: Event) => void>,
): () => void {
  const entries = Object.entries(listeners);
  for (const [type, listener] of entries) target.addEventListener(type, listener);
  return () => {
    for (const [type, listener] of entries) target.removeEventListener(type, listener);
  };
}
