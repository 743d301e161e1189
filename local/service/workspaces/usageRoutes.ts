import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import type { PersonalUsage } from "../../../web/api/usersApi";
import type { WorkspaceUsage } from "../../../web/api/workspacesApi";
import { requireUser } from "../core/callerOf";
import type { Table } from "../core/jsonTables";
import { readInput } from "../core/readInput";
import type { Service } from "../service";
import { type Portal, WORKSPACE_API } from "./portal";
import { BYTES_PER_SECOND, type Presentation } from "./usageMeter";

const DAY_MS = 86_400_000;
const RangeQuery = z.object({ range: z.enum(["7d", "30d", "90d", "cycle"]).default("7d") });
const CycleQuery = z.object({ cycle: z.enum(["current", "last"]).default("current") });

interface UsageRouteDeps extends Pick<Service, "sessions" | "people"> {
  portal: Portal;
  presentations: Table<Presentation>;
}

export function usageRoutes(
  app: FastifyInstance,
  { sessions, people, portal, presentations }: UsageRouteDeps,
) {
  function workspaceUsage(request: FastifyRequest): WorkspaceUsage {
    const { workspace } = portal(request, "usage:read");
    const days = daysOf(readInput(RangeQuery, request.query).range);
    const ever = presentations.values().filter(({ workspaceId }) => workspaceId === workspace.id);
    const byDay = days.map((date) => ({
      date,
      list: ever.filter(({ startedAt }) => dateOf(startedAt) === date),
    }));
    const inRange = byDay.flatMap(({ list }) => list);
    const presenterIds = [...new Set(inRange.map(({ userId }) => userId))];
    const members = presenterIds.map((userId) => {
      const own = inRange.filter((one) => one.userId === userId);
      const { name = "", email = "" } = people.get(userId) ?? {};
      return { userId, name, email, ...totalsOf(own), sessions: own.length };
    });
    return {
      totals: {
        ...totalsOf(inRange),
        activePublishers: presenterIds.length,
        uniqueParticipants: countViewers(inRange),
      },
      hasAnyUsage: ever.length > 0,
      publishHoursSeries: byDay.map(({ date, list }) => ({ date, hours: totalsOf(list).publisherHours })),
      dataSeries: byDay.map(({ date, list }) => {
        const { dataUpBytes: uploadBytes, dataDownBytes: downloadBytes } = totalsOf(list);
        return { date, uploadBytes, downloadBytes };
      }),
      members: members.sort((a, b) => b.dataUpBytes - a.dataUpBytes),
    };
  }

  /** The caller's own presentations of the requested cycle, in any workspace. */
  function ownPresentations(request: FastifyRequest): Presentation[] {
    const { id } = requireUser(sessions, request);
    const monthsAgo = readInput(CycleQuery, request.query).cycle === "last" ? 1 : 0;
    const [from, until] = [cycleStart(monthsAgo), cycleStart(monthsAgo - 1)];
    return presentations
      .values()
      .filter(({ userId, startedAt }) => userId === id && startedAt >= from && startedAt < until);
  }

  function personalUsage(request: FastifyRequest, workspaceId: string | null): PersonalUsage {
    const list = ownPresentations(request).filter((one) => one.workspaceId === workspaceId);
    const { dataUpBytes, dataDownBytes } = totalsOf(list);
    return {
      gbSentAsPublisher: dataUpBytes / 1e9,
      gbReceivedByViewers: dataDownBytes / 1e9,
      minutesPublished: sum(list, "seconds") / 60,
      minutesWatchedByViewers: sum(list, "watchedSeconds") / 60,
    };
  }

  app.get(`${WORKSPACE_API}/usage`, async (request) => workspaceUsage(request));
  app.get(`${WORKSPACE_API}/usage/data-transferred`, async (request) => ({
    points: workspaceUsage(request).dataSeries,
  }));
  app.get(`${WORKSPACE_API}/usage/me`, async (request) =>
    personalUsage(request, portal(request).workspace.id),
  );
  app.get("/api/v1/users/usage", async (request) => personalUsage(request, null));
  app.get("/api/v1/users/unique-viewers", async (request) => ({
    total: countViewers(ownPresentations(request)),
  }));
}

const dateOf = (ms: number) => new Date(ms).toISOString().slice(0, 10);
const sum = (list: Presentation[], field: "seconds" | "watchedSeconds") =>
  list.reduce((all, one) => all + one[field], 0);
const countViewers = (list: Presentation[]) => new Set(list.flatMap(({ viewerIds }) => viewerIds)).size;

/** A usage cycle is a calendar month in UTC. */
function cycleStart(monthsAgo: number): number {
  const now = new Date();
  return Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - monthsAgo);
}

/** The range's UTC dates, oldest first and ending today. */
function daysOf(range: z.output<typeof RangeQuery>["range"]): string[] {
  const count = range === "cycle" ? new Date().getUTCDate() : Number.parseInt(range, 10);
  return Array.from({ length: count }, (_, index) => dateOf(Date.now() - (count - 1 - index) * DAY_MS));
}

function totalsOf(list: Presentation[]) {
  const hours = sum(list, "seconds") / 3600;
  return {
    // Two decimals below an hour, so that a first short presentation shows.
    publisherHours: Number(hours.toFixed(hours < 1 ? 2 : 1)),
    dataUpBytes: Math.round(sum(list, "seconds") * BYTES_PER_SECOND),
    dataDownBytes: Math.round(sum(list, "watchedSeconds") * BYTES_PER_SECOND),
  };
}
