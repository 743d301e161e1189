import { existsSync } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { developmentUserData } from "../local/build/buildForHost";
import { openWebSources } from "../local/build/openWebSources";
import { projectRoot } from "../local/build/webBuild";
import { writeTestFilm } from "../local/media/testFilm";
import { START_PATH } from "../local/service/core/htmlPage";
import { startService } from "../local/service/startService";
import { openDesktopWindow } from "./desktopWindow";

const DEFAULT_PORT = 4400;
const SAMPLE_FILM = join(projectRoot, "data", "sample-video.mp4");

function hasDisplay(): boolean {
  // The desktop application's host lists and captures the windows of an X display.
  return process.platform === "linux" && Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** Encoded once. It gets its name only when it is whole. */
async function writeSampleFilm(): Promise<void> {
  if (existsSync(SAMPLE_FILM)) return;
  const options = { seconds: 60, fps: "30000/1001", size: { width: 640, height: 360 }, container: "-f mp4" };
  await rm(`${SAMPLE_FILM}.part`, { force: true });
  await rename(await writeTestFilm(`${SAMPLE_FILM}.part`, options), SAMPLE_FILM);
}

const NO_RIGHT = new Set(["EACCES", "EPERM", "EROFS"]);

/** Turns errors that a user can fix into one line of advice instead of a stack trace. */
function explain(error: unknown, port: number): string {
  const { message, code, syscall } = error as NodeJS.ErrnoException;
  if (code === "EADDRINUSE") {
    return `Port ${port} is taken. Stop the program that uses it, or choose another: PORT=${port + 100} npm start`;
  }
  if (code === "ERR_SOCKET_BAD_PORT") return `PORT is a number below 65536, such as ${DEFAULT_PORT}.`;
  if (!NO_RIGHT.has(code ?? "")) return message ?? String(error);
  return syscall === "listen"
    ? `Port ${port} needs more rights. Choose one above 1023: PORT=${DEFAULT_PORT} npm start`
    : `No right to write here. ${message}`;
}

const port = Number(process.env.PORT || DEFAULT_PORT);
const closers: (() => Promise<unknown>)[] = [];
let ending = false;

async function end(code: number): Promise<void> {
  if (ending) return;
  ending = true;
  for (const close of closers.reverse()) await close().catch((error) => console.error(String(error)));
  process.exit(code);
}
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void end(0));

try {
  let sources: Awaited<ReturnType<typeof openWebSources>> | undefined;
  const service = await startService({
    port,
    dataDir: join(projectRoot, "data"),
    webRoot: join(projectRoot, "web/public"),
    openSources: async (server) => (sources = await openWebSources(server)),
    hasControls: false,
    hasDesktopWindow: hasDisplay(),
    rough: process.env.ROUGH,
  });
  closers.push(() => service.stop());
  // Before the service, which waits until the pages' connections to this are closed.
  closers.push(async () => sources?.close());
  await sources?.warmUp();

  console.log(`\n  Start here: ${service.origin}${START_PATH}\n`);
  console.log(
    `  Inside a meeting client: ${["zoom", "teams", "meet"].map((client) => `${service.origin}/hosts/${client}`).join("  ")}`,
  );
  console.log("  (Teams needs https: the browser warns once about the certificate.)\n");
  console.log(`  A numbered video to present: ${SAMPLE_FILM}\n`);
  service.startPage.add({
    section: "present",
    title: "Present a video file",
    text: `${hasDisplay() ? 'In the desktop window, press "Present video file"' : 'In the meeting, press "File buffer"'} and pick ${SAMPLE_FILM}. Step to a frame, press "Start presenting", and steer it from the meeting. Under Settings in the account menu, "Buffer files" uploads the next file instead of sending it in real time.`,
  });
  const sampleFilm = writeSampleFilm().catch((error) => ending || console.error(`No sample video: ${error}`));
  closers.push(() => sampleFilm);

  if (hasDisplay() && sources) {
    const options = {
      startUrl: service.origin,
      userDataDir: developmentUserData,
      headless: false,
      forPerson: true,
    };
    const desktop = openDesktopWindow(options, sources.watcher, (code) => {
      if (ending) return;
      const how = code === 0 ? "was closed" : `has ended (${code === null ? "killed" : `exit code ${code}`})`;
      const given = process.env.PORT ? `PORT=${port} ` : "";
      console.log(`The desktop application ${how}. To open it again: ${given}npm run desktop`);
    });
    // Ctrl+C can come before the window is there.
    closers.push(async () => (await desktop.catch(() => undefined))?.stop());
    await desktop;
    if (!ending) {
      console.log("  The desktop window is open, and shows the application in a few seconds.");
      console.log("  Ctrl+C here ends everything.\n");
    }
  } else {
    const reason = process.platform === "linux" ? "No display here, so no" : "Only Linux has the";
    console.log(`  ${reason} desktop window: open the start page in a browser. Ctrl+C ends everything.\n`);
  }
} catch (error) {
  // The compiler, among others, gets the same Ctrl+C and rejects its pending calls.
  if (!ending) console.error(explain(error, port));
  await end(1);
}
