/*
 * Measures the time from spawning a process until the e-mail field can be used, for the desktop
 * program and for a bare headless Chromium at the same address. Both load through `Watch`, a local
 * proxy that puts a small script into HTML answers; that script posts to the proxy once the field
 * is enabled and uncovered, which ends the timing. The proxy also keeps the scripts it passes on,
 * and the posted list of paths decides which of them count towards the size. Runs have to follow
 * one another, because `Watch` holds one callback and one set of scripts.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, request, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { json } from "node:stream/consumers";
import { brotliCompressSync } from "node:zlib";
import { buildForHost } from "../../local/build/buildForHost";
import { buildWeb } from "../../local/build/webBuild";
import { startService } from "../../local/service/startService";
import { findChromium } from "../../local/shell/browser/findChromium";
import type { Bench, Figure } from "../support/bench";
import { median } from "../support/median";

const RUNS = 7;
const STUCK_AFTER_MS = 30_000;
const REPORT_PATH = "/__bench/usable";

/**
 * Tells when nothing lies over the field any more, and which scripts were there by then; the same few
 * lines in both browsers. It looks at every change, for what comes later is loaded from that moment on.
 */
const WATCH_FIELD = `<script>(() => {
  const look = () => {
    const field = document.querySelector('input[type="email"]');
    const box = field?.getBoundingClientRect();
    const isOnTop = box && document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2) === field;
    if (!isOnTop || field.disabled) return;
    changes.disconnect();
    const scripts = performance.getEntriesByType("resource").filter((entry) => entry.responseEnd > 0);
    const body = JSON.stringify(scripts.map((entry) => new URL(entry.name).pathname));
    fetch("${REPORT_PATH}", { method: "POST", priority: "high", body });
  };
  const changes = new MutationObserver(look);
  changes.observe(document, { subtree: true, childList: true, attributes: true });
})()</script>`;

/** Passes everything on to the service, watches when the field can be used and what has arrived by then. */
class Watch {
  /**
   * Bodies by request path, as passed on in the current run. `time` empties the map before it
   * starts a process.
   */
  private readonly scripts = new Map<string, Buffer>();
  /**
   * Paths of what the page had loaded when it reported, replaced by each report.
   */
  private arrived: string[] = [];
  /**
   * Does nothing until `time` puts the resolver of its own promise here.
   */
  private onUsable: () => void = () => {};
  private readonly server: Server;

  constructor(private readonly origin: string) {
    this.server = createServer((incoming, outgoing) => {
      const path = incoming.url ?? "/";
      if (path === REPORT_PATH) {
        // Called before the body is read, so parsing the list adds nothing to the measured time.
        this.onUsable();
        outgoing.writeHead(204).end();
        void json(incoming).then((arrived) => {
          this.arrived = arrived as string[];
        });
        return;
      }
      // Asks for uncompressed answers: the HTML is edited as text below, and the scripts are
      // compressed later to find their size.
      const headers = { ...incoming.headers, "accept-encoding": "identity" };
      const passed = request(
        `${this.origin}${path}`,
        { method: incoming.method, headers },
        async (answer) => {
          const type = answer.headers["content-type"] ?? "";
          const pieces: Buffer[] = [];
          // The whole body is collected first, since the HTML may grow and its length has to be
          // known before the headers go out.
          for await (const piece of answer) pieces.push(piece as Buffer);
          let body = Buffer.concat(pieces);
          if (type.includes("javascript")) this.scripts.set(path, body);
          if (type.includes("html"))
            body = Buffer.from(body.toString().replace("<head>", `<head>${WATCH_FIELD}`));
          // A policy could forbid the inserted inline script, and chunked encoding would
          // contradict the fixed length that is sent instead.
          const {
            "content-security-policy": _policy,
            "transfer-encoding": _chunks,
            ...rest
          } = answer.headers;
          outgoing.writeHead(answer.statusCode ?? 502, { ...rest, "content-length": body.length }).end(body);
        },
      );
      // Breaks the browser's connection when the service can't be reached, so that the request
      // doesn't hang.
      passed.on("error", () => outgoing.destroy());
      incoming.pipe(passed);
    });
  }

  async open(): Promise<string> {
    // Port 0 lets the system choose, so the address is known only after "listening".
    this.server.listen(0, "localhost");
    await once(this.server, "listening");
    return `http://localhost:${(this.server.address() as AddressInfo).port}`;
  }

  close(): void {
    // Connections that are still open would otherwise keep the server from closing.
    this.server.closeAllConnections();
    this.server.close();
  }

  /** Milliseconds from the start of the process until the field can be used. */
  async time(start: (profile: string) => ChildProcess): Promise<number> {
    // A new profile for every run, so nothing is cached from the run before.
    const profile = await mkdtemp(join(tmpdir(), "bench-"));
    this.scripts.clear();
    // The function given to a promise runs at once, so `onUsable` is in place before the process
    // starts. The timer is not cleared: rejecting a settled promise has no effect, and `unref`
    // keeps it from holding up the end of the program.
    const usable = new Promise<void>((resolve, reject) => {
      this.onUsable = resolve;
      setTimeout(() => reject(new Error("The e-mail field never came")), STUCK_AFTER_MS).unref();
    });
    const startedAt = performance.now();
    const child = start(profile);
    try {
      await usable;
      return performance.now() - startedAt;
    } finally {
      child.kill();
      // A process that has already exited sends no second "exit", and waiting for one would never
      // end. The profile is removed only after the exit, with retries for files that are still in
      // use.
      if (child.exitCode === null) await once(child, "exit");
      await rm(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
    }
  }

  scriptKilobytes(): number {
    // Whatever is not a kept script, such as a style sheet, counts as 0. Scripts that compress to
    // 200,000 and 50,000 bytes make 250 kB.
    const sizes = this.arrived.map((path) => {
      const script = this.scripts.get(path);
      return script ? brotliCompressSync(script).length : 0;
    });
    return sizes.reduce((sum, size) => sum + size, 0) / 1000;
  }
}

async function measure(): Promise<Figure[]> {
  // Both builds are finished before anything is timed.
  const [webRoot, mainScript] = await Promise.all([buildWeb(), buildForHost()]);
  const dataDir = await mkdtemp(join(tmpdir(), "bench-data-"));
  const service = await startService({ port: 0, dataDir, webRoot });
  const watch = new Watch(service.origin);
  const address = await watch.open();
  const startBare = (profile: string): ChildProcess =>
    spawn(
      findChromium(),
      [
        ...["--headless=new", "--no-first-run", `--user-data-dir=${profile}`, "--window-size=720,694"],
        ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
        address,
      ],
      { stdio: "ignore" },
    );
  const startDesktop = (profile: string): ChildProcess =>
    spawn(process.execPath, [mainScript], {
      stdio: "ignore",
      env: {
        ...process.env,
        DESKTOP_START_URL: address,
        DESKTOP_USER_DATA: profile,
        DESKTOP_HEADLESS: "1",
      },
    });
  try {
    // The first start of each reads its files from the disk.
    await watch.time(startBare);
    // These two results are dropped, so that only later starts are compared.
    await watch.time(startDesktop);
    const bare: number[] = [];
    const desktop: number[] = [];
    // The two take turns, so a machine that slows down meanwhile affects both. The desktop goes
    // last, which makes the script size reported below that of its final run.
    for (let run = 0; run < RUNS; run += 1) {
      bare.push(await watch.time(startBare));
      desktop.push(await watch.time(startDesktop));
    }
    // Medians keep a single slow start from deciding: 1200 ms against 1000 ms gives 1.2, within
    // the limit of 1.3.
    const [bareMs, desktopMs] = [median(bare), median(desktop)];
    return [
      {
        what: "desktop window until the e-mail field can be used, against a bare Chromium",
        value: desktopMs / bareMs,
        unit: "times",
        atMost: 1.3,
        from: `${desktopMs.toFixed(0)} ms against ${bareMs.toFixed(0)} ms, medians of ${RUNS}`,
      },
      {
        what: "script that has arrived by then, with Brotli",
        value: watch.scriptKilobytes(),
        unit: "kB",
        atMost: 250,
      },
    ];
  } finally {
    watch.close();
    await service.stop();
    await rm(dataDir, { recursive: true, force: true });
  }
}

export default { measure } satisfies Bench;
