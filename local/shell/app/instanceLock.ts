import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createConnection, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

export interface LaterStart {
  argv: string[];
  workingDirectory: string;
}

const HAND_OVER_WITHIN_MS = 3_000;
/** Longer socket paths are cut off by the system. */
const SOCKET_PATH_LIMIT = 100;

/** A process id is used again in time; together with the start time it names one process. */
function identify(pid: number): string | undefined {
  try {
    process.kill(pid, 0);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EPERM") return undefined;
  }
  try {
    const afterName = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").pop() ?? "";
    return `${pid} ${afterName.split(" ")[19]}`;
  } catch {
    return `${pid}`;
  }
}

/**
 * One process per user-data folder. Taken at once at the start: the browser's profile, which a second
 * process must not open, lies in the same folder.
 */
export class InstanceLock {
  readonly isHeld: boolean;
  private readonly lockFile: string;
  private readonly socketPath: string;
  private server: Server | undefined;

  constructor(folder: string) {
    mkdirSync(folder, { recursive: true });
    this.lockFile = join(folder, "instance-lock");
    const socketPath = join(folder, "instance.sock");
    this.socketPath =
      socketPath.length < SOCKET_PATH_LIMIT
        ? socketPath
        : join(tmpdir(), `${createHash("sha256").update(folder).digest("hex").slice(0, 16)}.sock`);
    this.isHeld = this.take();
  }

  private take(): boolean {
    const own = identify(process.pid) ?? "";
    for (const flag of ["wx", "w"]) {
      try {
        writeFileSync(this.lockFile, own, { flag });
        return true;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
        const owner = readFileSync(this.lockFile, "utf8");
        if (owner !== "" && identify(Number(owner.split(" ")[0])) === owner) return false;
      }
    }
    return true;
  }

  /** Hears of every later start, as long as this process lives. */
  listen(onStart: (start: LaterStart) => void): void {
    rmSync(this.socketPath, { force: true });
    this.server = createServer({ allowHalfOpen: true }, (socket) => {
      let text = "";
      socket.setEncoding("utf8");
      socket.on("data", (piece) => {
        text += piece;
      });
      socket.on("end", () => {
        socket.end();
        if (text) onStart(JSON.parse(text) as LaterStart);
      });
      socket.on("error", () => {});
    }).listen(this.socketPath);
    // Without it a later start is not heard; the application itself is unharmed.
    this.server.on("error", (error) => console.warn("Later starts will not be noticed:", error.message));
  }

  /** Notifies the lock holder of this launch. */
  handOver(start: LaterStart): Promise<void> {
    return new Promise((resolve) => {
      const socket = createConnection(this.socketPath, () => socket.end(JSON.stringify(start)));
      socket.setTimeout(HAND_OVER_WITHIN_MS, () => socket.destroy());
      socket.on("error", () => {});
      socket.on("close", () => resolve());
      socket.resume();
    });
  }

  release(): void {
    if (!this.isHeld) return;
    this.server?.close();
    rmSync(this.socketPath, { force: true });
    rmSync(this.lockFile, { force: true });
  }
}
