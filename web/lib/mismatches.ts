// Data from outside that doesn't fit its schema is dropped, and the rest of the page goes on. Nobody would
// hear of a service that sends something differently if the crash reports didn't name it.

let report: ((what: string, problem: string) => void) | undefined;
const reported = new Set<string>();

/** `listener` hears once per page of each kind of data that was dropped. */
export function onMismatch(listener: typeof report): void {
  report = listener;
}

/** `what` names the kind of data, such as an event; `problem` names fields and types, never values. */
export function noteMismatch(what: string, problem: string): void {
  console.warn(`[schema] Dropped a broken ${what}: ${problem}`);
  if (reported.has(what)) return;
  reported.add(what);
  report?.(what, problem);
}
