import { crashReporter } from "./crashReporter";

export const LOG_LEVELS = { DEBUG: 0, INFO: 1, WARN: 2, ERROR: 3 } as const;
type Level = keyof typeof LOG_LEVELS;

const RECENT_LINES_MAX = 500;

function levelNamed(name: string | undefined): Level | undefined {
  const upper = name?.toUpperCase();
  return upper !== undefined && Object.hasOwn(LOG_LEVELS, upper) ? (upper as Level) : undefined;
}

let currentLevel: Level = levelNamed(process.env.LOG_LEVEL) ?? "INFO";
let lineCount = 0;
const recentLines: { number: number; line: string }[] = [];

export function setLogLevel(name: string): void {
  currentLevel = levelNamed(name) ?? currentLevel;
}

/** The number of the latest remembered line, 0 before the first. */
export function recentLogMark(): number {
  return lineCount;
}

/** The remembered lines after `mark`, oldest first. */
export function recentLogLinesSince(mark: number): string[] {
  return recentLines.filter(({ number }) => number > mark).map(({ line }) => line);
}

/** An object without a prototype has no text, and a log line must never throw. */
export function plainText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}

function textOf(value: unknown): string {
  if (value instanceof Error) {
    return currentLevel === "DEBUG" && value.stack ? value.stack : `${value.name}: ${value.message}`;
  }
  if (typeof value !== "object" || value === null) return String(value);
  try {
    return JSON.stringify(value) ?? plainText(value);
  } catch {
    return plainText(value);
  }
}

function remember(line: string): void {
  lineCount += 1;
  recentLines.push({ number: lineCount, line });
  if (recentLines.length > RECENT_LINES_MAX) recentLines.shift();
}

export class Logger {
  constructor(private readonly moduleName: string) {}

  debug(...args: unknown[]): void {
    this.write("DEBUG", args);
  }

  info(...args: unknown[]): void {
    this.write("INFO", args);
  }

  log(...args: unknown[]): void {
    this.write("INFO", args);
  }

  warn(...args: unknown[]): void {
    this.write("WARN", args);
  }

  error(...args: unknown[]): void {
    this.write("ERROR", args);
  }

  private write(level: Level, args: unknown[]): void {
    if (LOG_LEVELS[level] < LOG_LEVELS[currentLevel]) return;
    const line = `[${new Date().toISOString()}] [${level}] [${this.moduleName}] ${args.map(textOf).join(" ")}`;
    remember(line);
    if (level === "ERROR") console.error(line);
    else if (level === "WARN") console.warn(line);
    // biome-ignore lint/suspicious/noConsole: the log file tells ordinary output by its kind LOG.
    else console.log(line);
    if (level === "ERROR" && args[0] instanceof Error) {
      crashReporter()?.captureException(args[0], { tags: { module: this.moduleName } });
    }
  }
}

export function createLogger(moduleName: string): Logger {
  return new Logger(moduleName);
}
