import { createWriteStream, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { Files } from "./constants";
import { crashReporter } from "./crashReporter";
import { createLogger, plainText } from "./logging";

const log = createLogger("Logging");
/** Then it becomes the former log, and a new one begins. */
const FILE_LIMIT_BYTES = 10 * 2 ** 20;
let copying = false;

function sizeOf(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.size ?? 0;
}

/** Copies all console output of an installed application into the file that support asks for. */
function copyConsoleToFile(folder: string): void {
  if (copying) return;
  copying = true;
  const path = join(folder, Files.MAIN_LOG);
  // biome-ignore lint/suspicious/noConsole: every kind of output is copied.
  const plain = { log: console.log, error: console.error, warn: console.warn, info: console.info };
  let writable = true;
  let size = sizeOf(path);
  const open = () => {
    const stream = createWriteStream(path, { flags: "a" });
    // A full disk or a denied permission must not end the process; it is logged once.
    stream.on("error", (error) => {
      if (writable) plain.warn("The log file cannot be written, logging to the console only:", error);
      writable = false;
    });
    return stream;
  };
  let file = open();
  const write = (line: string) => {
    if (size > FILE_LIMIT_BYTES) {
      size = 0;
      file.end();
      try {
        renameSync(path, join(folder, Files.FORMER_LOG));
      } catch (error) {
        plain.warn("The log file stays in use, though it is full:", error);
      }
      file = open();
    }
    size += line.length;
    file.write(line);
  };
  for (const kind of ["log", "error", "warn", "info"] as const) {
    console[kind] = (...args: unknown[]) => {
      if (writable)
        write(`[${new Date().toISOString()}] [${kind.toUpperCase()}] ${args.map(plainText).join(" ")}\n`);
      plain[kind](...args);
    };
  }
  console.info(`📝 File logging enabled: ${path}`);
}

/**
 * The terminal, or the program that reads the output, can go away before this process. As an uncaught
 * exception each line that fails would be logged, which fails again, and nothing else would ever run.
 */
function tolerateLostOutput(): void {
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
}

/** Uncaught errors are logged and reported; the process keeps running. */
function catchProcessErrors(): void {
  process.on("uncaughtException", (error) => {
    log.error("❌ UNCAUGHT EXCEPTION IN THE DESKTOP PROCESS:", error);
    log.error("Stack:", error?.stack);
    log.error("This is the likely source of the crash");
    crashReporter()?.captureException(error);
  });
  process.on("unhandledRejection", (reason, promise) => {
    log.error("❌ UNHANDLED REJECTION IN THE DESKTOP PROCESS:", reason);
    log.error("Promise:", promise);
    crashReporter()?.captureException(new Error(`Unhandled rejection: ${plainText(reason)}`));
  });
  log.info("🛡️ Global error handlers installed");
}

export function initializeLogging({ isPackaged, userData }: { isPackaged: boolean; userData: string }): void {
  tolerateLostOutput();
  if (isPackaged) copyConsoleToFile(userData);
  catchProcessErrors();
}
