import { captureException } from "../platform/crashReports";

function messageOf(result: unknown): string {
  if (typeof result !== "object" || result === null) {
    return result ? String(result) : "Native addon operation failed";
  }
  const { error, message } = result as { error?: unknown; message?: unknown };
  const text = error || message;
  return typeof text === "string" ? text : JSON.stringify(result);
}

/** For a call of the desktop bridge that returned a failure. */
export function reportNativeAddonError(
  operation: string,
  result: unknown,
  context: Record<string, unknown> = {},
): void {
  const message = messageOf(result);
  captureException(new Error(`Native Addon Error: ${message}`), {
    level: "error",
    tags: { source: "native-addon-frontend", operation, process: "renderer" },
    extra: {
      ...context,
      nativeOperation: operation,
      originalError: message,
      timestamp: new Date().toISOString(),
    },
  });
  console.error(`[useStreaming] Native addon error in ${operation}:`, message, context);
}
