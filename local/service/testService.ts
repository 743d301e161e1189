import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { io, type Socket } from "socket.io-client";
import { afterEach, beforeEach, expect, vi } from "vitest";
import type { Gateway } from "../gateway/startGateway";
import { openMediaPlane } from "../mediaServer/mediaPlane";
import { connectControl } from "./controls/connectControl";
import { type LocalService, startService } from "./startService";
import { PERSONAL_SLUG } from "./workspaces/workspaces";

/** Gives each test of the calling file a fresh service, and clients that sign in to it. */
export function setUpTestService() {
  let folder: string;
  let service: LocalService;
  const rooms = new Set<number>();
  const sockets: Socket[] = [];
  const control = () => connectControl(service.origin);

  /** Rooms as the gateway keeps them; its media is tried with a real one elsewhere. */
  const gateway = () => ({
    wsUrl: "ws://127.0.0.1:1/janus",
    createRoom: async ({ room = 1 }) => {
      if (rooms.has(room)) throw new Error("exists");
      rooms.add(room);
      return room;
    },
    destroyRoom: async (room: number) => rooms.delete(room),
    listParticipants: async () => [],
    signToken: () => "token",
  });

  const mediaPlane = openMediaPlane(gateway() as unknown as Gateway);
  const start = (port = 0) => startService({ port, dataDir: folder, webRoot: folder, mediaPlane });

  beforeEach(async () => {
    rooms.clear();
    folder = await mkdtemp(join(tmpdir(), "service-"));
    service = await start();
  });
  afterEach(async () => {
    for (const socket of sockets.splice(0)) socket.close();
    await service.stop();
    await rm(folder, { recursive: true, force: true });
  });

  async function person(who: string) {
    const code = who.startsWith("guest") ? "" : await control().makeSignInCode(who);
    const path = code ? `auth/exchange?code=${code}` : "auth/guest";
    const body = code ? "{}" : JSON.stringify({ guestId: who, name: who });
    const headers = { "content-type": "application/json" };
    const answer = await fetch(`${service.origin}/api/v1/${path}`, { method: "POST", headers, body });
    const { token } = await answer.json();
    return {
      origin: service.origin,
      async ask(method: string, path: string, input?: unknown, more: Record<string, string> = {}) {
        const response = await fetch(`${service.origin}/api/v1${path}`, {
          method,
          headers: { ...headers, authorization: `Bearer ${token}`, ...more },
          body: input === undefined ? undefined : JSON.stringify(input),
        });
        return { status: response.status, body: await response.json() };
      },
      /** Posts a form. */
      send: (path: string, body: FormData, api = "/api/v1") =>
        fetch(`${service.origin}${api}${path}`, {
          method: "POST",
          headers: { authorization: `Bearer ${token}` },
          body,
        }),
      lock(wish: Record<string, unknown> = {}) {
        return this.ask("POST", "/meeting/lock-publisher-seat", {
          source: "desktop",
          workspaceSlug: PERSONAL_SLUG,
          sourceType: "window",
          ...wish,
        });
      },
      /** A page with the event channel open; `heard` holds what the service sent, by event. */
      async open(query: Record<string, string>) {
        const options = { path: "/api/socket.io/", transports: ["websocket"], forceNew: true };
        const socket = io(service.origin, { ...options, auth: { token }, query });
        sockets.push(socket);
        const heard: Record<string, unknown[]> = {};
        socket.onAny((event, payload) => {
          heard[event] = [...(heard[event] ?? []), payload];
        });
        await new Promise<void>((resolve) => socket.once("connect", () => resolve()));
        const next = (event: string) => vi.waitFor(() => expect(heard[event]?.length).toBeGreaterThan(0));
        return { socket, heard, next };
      },
    };
  }

  /** At the same URL. Open pages come back by themselves. */
  async function restart() {
    await service.stop();
    service = await start(Number(new URL(service.origin).port));
  }

  return { person, control, rooms, restart, origin: () => service.origin };
}
