import type { NativeCallResult } from "../../../shared/desktopApi";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { reportNativeError } from "../core/sentry";
import type { NativeEngine } from "./nativeEngine";

const log = createLogger("StreamingHandlers");

type AnyMethod = (...args: unknown[]) => unknown;

/** The result for an engine that lacks the method; undefined when it has it. */
export function missingMethod(
  engine: NativeEngine | null,
  method: keyof NativeEngine,
): (NativeCallResult & { error: string }) | undefined {
  if (engine?.[method]) return undefined;
  const error = `${method} not available in native addon`;
  log.warn(error);
  return { success: false, error };
}

/** Reports what the engine threw and turns it into a failure result. */
export function engineFailure(
  operation: string,
  error: unknown,
  args: Record<string, unknown> = {},
): NativeCallResult & { error: string } {
  reportNativeError(operation, error, args);
  return { success: false, error: errorText(error) };
}

/** Calls a method with the values of `args`, whose names go into a report when it throws. */
export function callEngine(
  engine: NativeEngine | null,
  method: keyof NativeEngine,
  args: Record<string, unknown> = {},
): NativeCallResult {
  const missing = missingMethod(engine, method);
  if (missing) return missing;
  try {
    const call = engine?.[method] as AnyMethod | undefined;
    return { success: call?.apply(engine, Object.values(args)) === true };
  } catch (error) {
    return engineFailure(method, error, args);
  }
}
