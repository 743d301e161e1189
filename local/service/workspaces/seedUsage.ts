import type { Table } from "../core/jsonTables";
import type { Presentation } from "./usageMeter";
import type { Workspace } from "./workspaces";

const HOUR_MS = 3_600_000;
const SEEDED_DAYS = 90;
const AUDIENCE = 140;

/** Gives a workspace the history of a busy team: more on weekdays, and growing. The same on every machine. */
export function seedUsage(
  workspace: Workspace,
  presentations: Table<Presentation>,
  lastActive: Table<number>,
) {
  let state = 7;
  const below = (limit: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  const presenters = workspace.members.filter(({ portalRoles }) => !portalRoles.includes("security_auditor"));

  for (let daysAgo = SEEDED_DAYS - 1; daysAgo >= 0; daysAgo--) {
    const day = Date.now() - daysAgo * 24 * HOUR_MS;
    const isWeekend = [0, 6].includes(new Date(day).getUTCDay());
    const count = isWeekend ? 1 : 2 + below(2) + Math.floor((SEEDED_DAYS - daysAgo) / 30);
    for (let index = count; index > 0; index--) {
      const userId = presenters[below(presenters.length)]?.userId;
      if (!userId) return;
      const seconds = (25 + below(50)) * 60;
      const startedAt = day - index * 1.25 * HOUR_MS;
      const viewerIds = Array.from({ length: 2 + below(3) }, () => `viewer_${below(AUDIENCE)}`);
      const watchedSeconds = Math.round(seconds * viewerIds.length * 0.85);
      const presentation = {
        workspaceId: workspace.id,
        userId,
        startedAt,
        seconds,
        viewerIds,
        watchedSeconds,
      };
      presentations.set(`seeded_${daysAgo}_${index}`, presentation);
      lastActive.set(userId, startedAt + seconds * 1000);
    }
  }
}
