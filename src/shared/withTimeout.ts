/** Rejects after `ms`, with an error that names `label` or with the one it makes. The work itself goes on. */
export async function withTimeout<Value>(
  promise: Promise<Value>,
  ms: number,
  label: string | (() => Error),
): Promise<Value> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(
      () => reject(typeof label === "string" ? new Error(`${label} timed out after ${ms}ms`) : label()),
      ms,
    );
  });
  try {
    return await Promise.race([promise, limit]);
  } finally {
    clearTimeout(timer);
  }
}
