import type { StreamEntry } from "../../realtime/events/streams";
import { LONGEST_NOTICE_LAG_MS, NOTICE_LAG_MS } from "../../stores/serviceDelays";

interface Notice {
  at: number;
  /** Nothing when it told the end of the room's stream. */
  entry: StreamEntry | undefined;
}

/** What was told of single streams a moment ago, which a full list may not know yet. */
export function createRecentNotices() {
  const byRoom = new Map<string, Notice>();
  /** Started rooms whose end was told, perhaps of the stream before, and when: only a list can tell. */
  const inDoubt = new Map<string, number>();
  /** By the latest notice a list has told, and so has the notice of a start that the list already knew. */
  const isInDoubt = (roomId: string) => {
    const since = inDoubt.get(roomId);
    return since !== undefined && performance.now() - since < LONGEST_NOTICE_LAG_MS;
  };

  const recent = () => {
    const oldest = performance.now() - NOTICE_LAG_MS;
    for (const [roomId, { at }] of byRoom) if (at <= oldest) byRoom.delete(roomId);
    return byRoom;
  };
  const note = (roomId: string, entry?: StreamEntry) => {
    inDoubt.delete(roomId);
    byRoom.set(roomId, { at: performance.now(), entry });
  };

  return {
    noteStart: (entry: StreamEntry) => note(entry.roomId, entry),
    noteEnd: (roomId: string) => note(roomId),
    doubtStart: (roomId: string) => void inDoubt.set(roomId, performance.now()),
    isInDoubt,
    forget(roomId: string): void {
      inDoubt.delete(roomId);
      byRoom.delete(roomId);
    },

    latest(roomId: string): "start" | "end" | undefined {
      const notice = recent().get(roomId);
      return notice && (notice.entry ? "start" : "end");
    },

    /** The list as it must be by now; the same array when no notice contradicts it. */
    correct(entries: StreamEntry[]): StreamEntry[] {
      const notices = new Map([...recent()].filter(([roomId]) => !isInDoubt(roomId)));
      const listed = new Set(entries.map(({ roomId }) => roomId));
      const started = [...notices.values()].flatMap(({ entry }) =>
        entry && !listed.has(entry.roomId) ? [entry] : [],
      );
      const isOutdated = ({ roomId, userId }: StreamEntry) =>
        (notices.has(roomId) && !notices.get(roomId)?.entry) || started.some((one) => one.userId === userId);
      if (started.length === 0 && !entries.some(isOutdated)) return entries;
      return [...entries.filter((entry) => !isOutdated(entry)), ...started];
    },
  };
}
