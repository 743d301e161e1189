import type { FastifyInstance } from "fastify";
import type { Connection } from "../channel/eventChannel";
import { callerOf } from "../core/callerOf";
import type { Table } from "../core/jsonTables";
import { newId } from "../core/secrets";
import type { Seat } from "../meeting/seats";
import type { Service } from "../service";

/** Media doesn't pass through the service, so data is estimated from time, at 8 Mbit/s. */
export const BYTES_PER_SECOND = 1_000_000;
/** Below the minute for which the portal shows "Just now". */
const LAST_ACTIVE_STEP_MS = 20_000;

/** A presentation that has ended. */
export interface Presentation {
  /** Null in a personal workspace. */
  workspaceId: string | null;
  userId: string;
  startedAt: number;
  seconds: number;
  viewerIds: string[];
  /** Summed over all viewers. */
  watchedSeconds: number;
}

interface Running {
  startedAt: number;
  views: Map<Connection, { from: number; until?: number }>;
}

/** Records each presentation that went live, when it ends. */
export function meterPresentations(
  presentations: Table<Presentation>,
  { meetings, channel, workspaces }: Pick<Service, "meetings" | "channel" | "workspaces">,
) {
  const running = new Map<Seat, Running>();
  const begin = (seat: Seat) => void running.set(seat, { startedAt: seat.takenAt, views: new Map() });
  // Those that went on over a restart.
  meetings.seats.all().forEach(begin);
  meetings.seats.onTake(begin);

  meetings.watching.onWatch((seat, viewer) => {
    const views = running.get(seat)?.views;
    if (viewer.caller.id !== seat.userId && !views?.has(viewer)) views?.set(viewer, { from: Date.now() });
  });
  channel.onClose((viewer) => {
    for (const { views } of running.values()) {
      const view = views.get(viewer);
      if (view) view.until = Date.now();
    }
  });

  meetings.seats.onEnd((seat) => {
    const metered = running.get(seat);
    running.delete(seat);
    if (!metered || !seat.isLive) return;
    const { startedAt, views } = metered;
    const now = Date.now();
    presentations.set(newId("presentation"), {
      workspaceId: workspaces.bySlug(seat.workspaceSlug)?.id ?? null,
      userId: seat.userId,
      startedAt,
      seconds: (now - startedAt) / 1000,
      viewerIds: [...new Set([...views.keys()].map(({ caller }) => caller.id))],
      watchedSeconds:
        [...views.values()].reduce((sum, { from, until = now }) => sum + until - from, 0) / 1000,
    });
  });
}

/** A request counts as activity, and so does an open event channel. Returns the look-up. */
export function trackLastActive(
  app: FastifyInstance,
  lastActive: Table<number>,
  { sessions, channel }: Pick<Service, "sessions" | "channel">,
): (userId: string) => string | null {
  const touch = (caller: Connection["caller"] | undefined) => {
    if (caller?.kind !== "user") return;
    if (Date.now() - (lastActive.get(caller.id) ?? 0) > LAST_ACTIVE_STEP_MS)
      lastActive.set(caller.id, Date.now());
  };
  app.addHook("preHandler", async (request) => {
    if (request.url.startsWith("/api/")) touch(callerOf(sessions, request));
  });
  channel.onClose(({ caller }) => touch(caller));

  return (userId) => {
    touch(channel.connections().find(({ caller }) => caller.id === userId)?.caller);
    const at = lastActive.get(userId);
    return at === undefined ? null : new Date(at).toISOString();
  };
}
