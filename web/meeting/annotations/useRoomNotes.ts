import { useEffect, useState } from "react";
import type * as z from "zod/mini";
import { combineEnds } from "../../lib/combineEnds";
import { annotationAcks, annotationEvents } from "../../realtime/events/annotations";
import { hear } from "../../realtime/hear";
import { requestReply } from "../../realtime/requestReply";
import { onEachConnection } from "../../realtime/socket";
import { QUERY_REPLY_MS } from "./writeback/annotationCollector";

type StateEvent = "annotation-writeback-state" | "source-annotations-state";
type QueryEvent = "annotation-writeback-query" | "source-annotations-query";

interface RoomNotes<State extends StateEvent, Query extends QueryEvent> {
  query: Query;
  state: State;
}

/**
 * What the presenter's page exchanges with a review tool for a watched room: asked on every connection, and pushed
 * afterwards. Null until it is known.
 */
export function useRoomNotes<State extends StateEvent, Query extends QueryEvent>(
  streamId: string | null,
  { query, state }: RoomNotes<State, Query>,
) {
  type Reply = z.output<(typeof annotationAcks)[Query]>;
  const [known, setKnown] = useState<{ streamId: string; notes: Reply } | null>(null);

  useEffect(() => {
    if (!streamId) return;
    const ask = async (signal: AbortSignal) => {
      const notes = await requestReply(
        query,
        { streamId },
        { reply: annotationAcks[query], timeoutMs: QUERY_REPLY_MS },
      );
      if (!signal.aborted && notes) setKnown({ streamId, notes: notes as Reply });
    };
    return combineEnds(
      hear(annotationEvents, {
        [state]: (pushed: { streamId: string }) => {
          if (pushed.streamId === streamId) setKnown({ streamId, notes: pushed as unknown as Reply });
        },
      }),
      onEachConnection(({ signal }) => void ask(signal)),
    );
  }, [streamId, query, state]);

  return known?.streamId === streamId ? known.notes : null;
}
