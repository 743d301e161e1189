/** Calls every listener. One that throws is logged, and neither stops the others nor ends the process. */
export function notifyAll<Values extends unknown[]>(
  listeners: Iterable<(...values: Values) => unknown>,
  ...values: Values
): void {
  const report = (error: unknown) => console.error("A listener failed:", error);
  for (const listener of listeners) {
    try {
      Promise.resolve(listener(...values)).catch(report);
    } catch (error) {
      report(error);
    }
  }
}
