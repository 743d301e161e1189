import { LONGEST_NOTICE_LAG_MS, NOTICE_LAG_MS } from "../stores/serviceDelays";
import type { StreamEntry } from "./events/streams";

interface Notice {
  at: number;
  /** Nothing when it told the end of the room's stream. */
  entry: StreamEntry | undefined;
}

/** They stay as they are during a presentation. */
const FIXED_FIELDS = ["roomId", "userId", "streamType", "forensicWatermarkEnabled"] as const;

const isSamePresentation = (one: StreamEntry, other: StreamEntry) =>
  FIXED_FIELDS.every((field) => (one[field] ?? false) === (other[field] ?? false));

/** What was told of single streams a moment ago, which a full list may not know yet. */
export function createRecentNotices() {
  const byRoom = new Map<string, Notice>();
  /**
   * By room: when the end of a stream was told that had just started. The notice can mean the stream before it, so the
   * next list decides.
   */
  const inDoubt = new Map<string, number>();
  /**
   * Only until no notice can be late any more. By then a list has decided, and viewers must not join anew when the same
   * start is told once more.
   */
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
      // A list can still have the presentation before, in the same room.
      const started = [...notices.values()].flatMap(({ entry }) =>
        entry && !entries.some((listed) => isSamePresentation(listed, entry)) ? [entry] : [],
      );
      const isOutdated = ({ roomId, userId }: StreamEntry) =>
        (notices.has(roomId) && !notices.get(roomId)?.entry) ||
        started.some((one) => one.userId === userId || one.roomId === roomId);
      if (started.length === 0 && !entries.some(isOutdated)) return entries;
      return [...entries.filter((entry) => !isOutdated(entry)), ...started];
    },
  };
}
