import { type ChildProcess, execFile, spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { promisify } from "node:util";
import { until } from "./expect";
import type { Harness } from "./harness";

export interface VirtualDisplay {
  /** The value of DISPLAY for programs that should show themselves there. */
  name: string;
  /** Up to three fit side by side, which is where they open. */
  openWindow(title: string, color: string, left?: number): { close(): void };
  /** Plays a clip again and again, in place of one of the three. */
  openPlayer(title: string, clip: string, place?: { left: number; top: number }): void;
  /** Shows an image at its own size in the top left corner. */
  openImage(title: string, file: string): Promise<MovableWindow>;
}

interface MovableWindow {
  move(x: number, y: number): Promise<unknown>;
  /** What a window manager does to minimise it. */
  hide(): Promise<unknown>;
  show(): Promise<unknown>;
}

/** A display of its own, so that nothing but the scenario's windows is on it. */
export async function openVirtualDisplay(
  harness: Harness,
  { width, height } = { width: 1280, height: 720 },
): Promise<VirtualDisplay> {
  const start = (program: string, args: string[], options: object = {}): ChildProcess => {
    const child = spawn(program, args, { stdio: "ignore", ...options });
    child.on("error", (error) => console.log(`  ${program}: ${error.message}`));
    const exited = new Promise((resolve) => child.once("exit", resolve).once("error", resolve));
    harness.atEnd(async () => {
      child.kill();
      // A player whose display is busy may take its time.
      const hard = setTimeout(() => child.kill("SIGKILL"), 1_000);
      await exited;
      clearTimeout(hard);
    });
    return child;
  };
  // It takes a free number and writes that to the fourth stream. By default it starts anew, without its windows, when its
  // last program leaves, which can be the search for a window that is about to open.
  const server = start(
    "Xvfb",
    ["-displayfd", "3", "-noreset", "-screen", "0", `${width}x${height}x24`, "-nolisten", "tcp"],
    {
      stdio: ["ignore", "ignore", "ignore", "pipe"],
    },
  );
  const name = await new Promise<string>((resolve, reject) => {
    server.once("exit", () => reject(new Error("The virtual display did not start")));
    (server.stdio[3] as Readable).once("data", (number) => resolve(`:${String(number).trim()}`));
  });
  // Without a graphics card, players that draw through OpenGL take twice the processor time.
  const drawing = { SDL_RENDER_DRIVER: "software", SDL_FRAMEBUFFER_ACCELERATION: "0" };
  const options = { env: { ...process.env, ...drawing, DISPLAY: name } };
  let left = -420;
  // Side by side: only the engine keeps the video of a window that lies under another.
  const nextLeft = () => (left += 420);
  return {
    name,
    openWindow(title, color, left = nextLeft()) {
      const look = ["-bg", color, "-geometry", `400x225+${left}+0`];
      const window = start("xmessage", ["-title", title, ...look, title], options);
      return { close: () => void window.kill() };
    },
    openPlayer(title, clip, { left, top } = { left: nextLeft(), top: 0 }) {
      const place = ["-left", String(left), "-top", String(top), "-x", "400", "-y", "225"];
      start("ffplay", ["-loop", "0", "-an", "-window_title", title, ...place, clip], options);
    },
    async openImage(title, file) {
      start("ffplay", ["-noborder", "-window_title", title, "-left", "0", "-top", "0", file], options);
      const xdotool = async (...args: string[]) =>
        (await promisify(execFile)("xdotool", args, options)).stdout;
      const find = () => xdotool("search", "--onlyvisible", "--name", title).catch(() => "");
      const id = (await until(`the window "${title}" opens`, find)).trim();
      return {
        move: (x, y) => xdotool("windowmove", id, x.toFixed(0), y.toFixed(0)),
        hide: () => xdotool("windowunmap", id),
        show: () => xdotool("windowmap", id),
      };
    },
  };
}
