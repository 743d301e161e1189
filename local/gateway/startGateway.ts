import { type ChildProcess, spawn } from "node:child_process";
import { createHmac, randomBytes } from "node:crypto";
import { once } from "node:events";
import { createWriteStream, rmSync } from "node:fs";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { findProgram } from "../findProgram";
import { gatewayConfig } from "./gatewayConfig";
import { joinGateway } from "./roomClient";

interface GatewayRoom {
  /** A free number is taken when none is given. */
  room?: number;
  pin?: string;
  /** Seats for publishers; 10 when not given. */
  publishers?: number;
  /** In order of preference; "vp9,av1" when not given. */
  videoCodec?: string;
}

interface RestartOptions {
  whileDown?: () => Promise<void>;
  forgetRooms?: boolean;
}

export type Gateway = Awaited<ReturnType<typeof startGateway>>;

const START_TIMEOUT_MS = 10_000;
const STOP_TIMEOUT_MS = 3_000;
/** Keeps a gateway that dies at every start from taking a whole core. */
const RESPAWN_DELAY_MS = 500;

const newSecret = () => randomBytes(24).toString("hex");

export async function startGateway() {
  const program = findProgram("janus");
  if (!program) throw new Error('The program "janus" is missing. On Debian: apt-get install janus');

  const dir = await mkdtemp(path.join(tmpdir(), "gateway-"));
  const tokenSecret = newSecret();
  const adminKey = newSecret();
  const rooms = new Map<number, GatewayRoom>();
  let wsPort = await freePort();
  // After the first start, clients know the address.
  let mayChangePort = true;
  let child = await launch();
  mayChangePort = false;
  let isStopped = false;
  /** Requests wait for it, so that they find the gateway up and its rooms back. */
  let respawning: Promise<void> = Promise.resolve();
  child.once("exit", onUnexpectedExit);

  function onUnexpectedExit(code: number | null, signal: string | null): void {
    console.warn(`The media gateway has ended (${signal ?? `exit code ${code}`}). Starting it again.`);
    respawning = respawning.then(respawn);
  }

  /** If the start fails, the next request tries again. */
  async function respawn(): Promise<void> {
    await sleep(RESPAWN_DELAY_MS);
    if (isStopped || !hasExited(child)) return;
    await relaunch().catch((error: Error) => console.error(error.message));
  }

  async function relaunch(): Promise<void> {
    child = await launch();
    child.once("exit", onUnexpectedExit);
    for (const room of [...rooms.values()]) await askNow(createRequest(room));
  }

  function end(): Promise<void> {
    child.off("exit", onUnexpectedExit);
    return endJanus(child);
  }

  async function launch(): Promise<ChildProcess> {
    for (let attempt = 1; ; attempt++) {
      const files = gatewayConfig({ dir, wsPort, tokenSecret, adminKey });
      for (const [name, text] of Object.entries(files)) {
        await writeFile(path.join(dir, name), text, { mode: 0o600 });
      }
      try {
        return await launchJanus(program as string, dir, wsPort);
      } catch (error) {
        // Between picking the free port and Janus taking it, another program can have been faster.
        if (!mayChangePort || attempt === 3) throw error;
        wsPort = await freePort();
      }
    }
  }

  /**
   * A token for every message of a client. The gateway checks the signature itself, so a token needs no registration. Its
   * first field is the expiry.
   */
  const signToken = (lifetimeSeconds = 3600): string => {
    const expiry = Math.floor(Date.now() / 1000) + lifetimeSeconds;
    const content = `${expiry},janus,janus.plugin.videoroom`;
    return `${content}:${createHmac("sha1", tokenSecret).update(content).digest("base64")}`;
  };
  const wsUrl = `ws://127.0.0.1:${wsPort}/janus`;
  // A room without a secret lets every client change it, end it, or have its video sent elsewhere.
  const askNow = async (body: Record<string, unknown>) => {
    const client = await joinGateway(wsUrl, signToken(60));
    try {
      const { plugindata } = await client.ask({ ...body, admin_key: adminKey, secret: adminKey });
      const { data = {} } = plugindata ?? {};
      if (data.error) throw new Error(`${data.error} (code: ${data.error_code})`);
      return data;
    } finally {
      client.leave();
    }
  };
  const ask = async (body: Record<string, unknown>) => {
    await respawning;
    if (hasExited(child)) respawning = respawning.then(respawn);
    await respawning;
    return askNow(body);
  };

  /** Returns undefined when there is no such room. */
  const askRoom = async (room: number, request: string) => {
    try {
      return await ask({ request, room });
    } catch (error) {
      if (error instanceof Error && /\(code: 426\)$/.test(error.message)) return undefined;
      throw error;
    }
  };

  /** Returns the room's number. A room that exists already is an error. */
  const createRoom = async (settings: GatewayRoom): Promise<number> => {
    const created = await ask(createRequest(settings));
    const room = Number(created.room);
    rooms.set(room, { ...settings, room });
    return room;
  };

  const dropOnExit = () => {
    child.kill("SIGKILL");
    rmSync(dir, { recursive: true, force: true });
  };
  process.once("exit", dropOnExit);

  return {
    /** What clients connect to, with the subprotocol "janus-protocol". */
    wsUrl,
    /** Of the running gateway; another one after a restart. */
    get process() {
      return child;
    },
    createRoom,
    /** Throws everybody out. True when the room existed. */
    async destroyRoom(room: number): Promise<boolean> {
      rooms.delete(room);
      return (await askRoom(room, "destroy")) !== undefined;
    },
    /** Empty when the room does not exist. */
    async listParticipants(room: number) {
      const { participants = [] } = (await askRoom(room, "listparticipants")) ?? {};
      return (participants as Array<{ id: number; display?: string; publisher?: boolean }>).map((one) => ({
        id: one.id,
        display: one.display ?? "",
        isPublishing: one.publisher === true,
      }));
    },
    /** Also sends a publisher's RTP packets to UDP ports of this machine, one for each of its tracks. */
    async forwardRtp(
      room: number,
      publisher: number,
      tracks: { mid: string; port: number }[],
    ): Promise<void> {
      const target = { host: "127.0.0.1", host_family: "ipv4", streams: tracks };
      await ask({ request: "rtp_forward", room, publisher_id: publisher, ...target });
    },
    signToken,
    /** Stops answering, with every connection left open. */
    freeze: () => void child.kill("SIGSTOP"),
    thaw: () => void child.kill("SIGCONT"),
    /**
     * Drops every connection and comes back at the same URL, with the same rooms unless told to forget them. `whileDown`
     * must not wait for the gateway.
     */
    async restart({ whileDown, forgetRooms = false }: RestartOptions = {}): Promise<void> {
      if (forgetRooms) rooms.clear();
      const restarting = respawning.then(end).then(whileDown).then(relaunch);
      // The caller hears of a failure; later requests only wait for the outcome.
      respawning = restarting.catch(() => {});
      await restarting;
    },
    async stop(): Promise<void> {
      isStopped = true;
      await respawning;
      process.off("exit", dropOnExit);
      await end();
      await rm(dir, { recursive: true, force: true });
    },
  };
}

function createRequest(settings: GatewayRoom) {
  return {
    request: "create",
    ...(settings.room === undefined ? {} : { room: settings.room }),
    ...(settings.pin ? { pin: settings.pin } : {}),
    permanent: false,
    is_private: true,
    publishers: settings.publishers ?? 10,
    bitrate: 0,
    fir_freq: 0,
    audiocodec: "opus",
    videocodec: settings.videoCodec ?? "vp9,av1",
  };
}

async function launchJanus(program: string, dir: string, wsPort: number): Promise<ChildProcess> {
  const args = ["--configs-folder", dir, "--config", path.join(dir, "janus.jcfg")];
  // The kernel ends Janus with this process even when this process is killed and can clean up nothing.
  const setpriv = findProgram("setpriv");
  const [command, ...rest] = setpriv
    ? [setpriv, "--pdeathsig", "KILL", "--", program, ...args]
    : [program, ...args];
  // In a process group of its own, or Ctrl+C would reach it first and look like a crash.
  const child = spawn(command as string, rest, { detached: true, stdio: ["ignore", "pipe", "pipe"] });
  const log = createWriteStream(path.join(dir, "janus.log"));
  const lastLines: string[] = [];

  const timer = setTimeout(() => child.kill("SIGKILL"), START_TIMEOUT_MS);
  const started = await new Promise<boolean>((resolve) => {
    const read = (chunk: Buffer) => {
      log.write(chunk);
      lastLines.push(...String(chunk).split("\n").filter(Boolean));
      lastLines.splice(0, lastLines.length - 8);
      if (String(chunk).includes("WebSockets thread started")) resolve(true);
    };
    child.stdout.on("data", read);
    child.stderr.on("data", read);
    child.once("error", () => resolve(false));
    child.once("close", () => {
      log.end();
      resolve(false);
    });
  });
  clearTimeout(timer);
  if (!started) throw new Error(`Janus did not start on port ${wsPort}:\n${lastLines.join("\n")}`);
  return child;
}

function hasExited(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

async function endJanus(child: ChildProcess): Promise<void> {
  if (hasExited(child)) return;
  const gone = once(child, "exit");
  child.kill("SIGTERM");
  child.kill("SIGCONT"); // a frozen process sees the other signal only then
  const kill = setTimeout(() => child.kill("SIGKILL"), STOP_TIMEOUT_MS);
  await gone;
  clearTimeout(kill);
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, "close");
  return port;
}
