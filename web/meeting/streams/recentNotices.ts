import type { StreamEntry } from "../../realtime/events/streams";

/** Notices and lists come from different machines of the service: an older one can arrive this much later. */
export const OVERTAKING_MS = 5_000;

interface Notice {
  at: number;
  /** Nothing when it told the end of the room's stream. */
  entry: StreamEntry | undefined;
  /** An end has come since that may be of the room's stream before: only a list can tell. */
  isInDoubt?: true;
}

/** What was told of single streams a moment ago, which a full list may not know yet. */
export function createRecentNotices() {
  const byRoom = new Map<string, Notice>();

  const recent = () => {
    const oldest = performance.now() - OVERTAKING_MS;
    for (const [roomId, { at }] of byRoom) if (at <= oldest) byRoom.delete(roomId);
    return byRoom;
  };
  const note = (roomId: string, entry?: StreamEntry) =>
    void byRoom.set(roomId, { at: performance.now(), entry });

  return {
    noteStart: (entry: StreamEntry) => note(entry.roomId, entry),
    noteEnd: (roomId: string) => note(roomId),
    /** Of a start that `latest` has just returned. */
    doubtStart(roomId: string): void {
      const notice = byRoom.get(roomId);
      if (notice) notice.isInDoubt = true;
    },
    isInDoubt: (roomId: string): boolean => recent().get(roomId)?.isInDoubt === true,
    forget: (roomId: string) => void byRoom.delete(roomId),

    latest(roomId: string): "start" | "end" | undefined {
      const notice = recent().get(roomId);
      return notice && (notice.entry ? "start" : "end");
    },

    /** The list as it must be by now; the same array when no notice contradicts it. */
    correct(entries: StreamEntry[]): StreamEntry[] {
      const notices = new Map([...recent()].filter(([, { isInDoubt }]) => !isInDoubt));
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
