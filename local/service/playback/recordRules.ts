import { acceptDurationUpdate } from "../../../web/playback/sync/frameMath";
import { servicePositionAt } from "../../../web/playback/sync/playbackRecord";
import type { PlaybackRecord, PlaybackRecordCommand } from "../../../web/realtime/events/playback";

// A change that doesn't move the playhead leaves both anchor fields alone: pages compare anchors to
// recognise their own.

/** The fields of a record that change. Empty when nothing does. */
export type RecordChange = Partial<Omit<PlaybackRecord, "v" | "roomId" | "epoch" | "version">>;

/** The effect of a command that has passed the checks of sender and epoch. */
export function changeOfCommand(
  record: PlaybackRecord,
  command: PlaybackRecordCommand,
  nowMs: number,
): RecordChange {
  const duration = record.duration || Number.POSITIVE_INFINITY;
  const current = servicePositionAt(record, nowMs);
  const anchorAt = (position: number, anchorAuto?: true) => ({
    anchorPos: Math.min(Math.max(0, position), duration),
    anchorServerMs: nowMs,
    anchorAuto,
  });
  const { position, seekId } = command;

  switch (command.action) {
    case "play":
      if (position !== undefined) return { state: "playing", ...anchorAt(position), seekId };
      if (record.state === "playing" && current < duration) return {};
      return { state: "playing", ...anchorAt(record.state === "ended" || current >= duration ? 0 : current) };
    case "pause":
      return { state: "paused", ...anchorAt(command.pauseAtFileTime ?? current) };
    case "seek":
      if (position === undefined) return {};
      // The seek id stays: presenters recognise their own seek by it.
      if (command.reanchor) return record.state === "playing" ? anchorAt(position, true) : {};
      return { state: record.state === "ended" ? "paused" : record.state, ...anchorAt(position), seekId };
    case "loop":
      if (command.loop === undefined) return {};
      // Without a new anchor, a file in its third round would jump to its end when the loop goes off.
      return { loop: command.loop, anchorPos: current, anchorServerMs: nowMs };
    case "ack": {
      const reported = acceptDurationUpdate(
        record.duration,
        command.duration,
        command.durationFinal === true,
      );
      const resumed = record.state === "stalled" && {
        state: "playing" as const,
        ...anchorAt(command.reportedPos ?? current, true),
      };
      return { ...(reported !== undefined && { duration: reported }), ...resumed };
    }
    case "progressive": {
      const { localPos } = command;
      if (position === undefined || localPos === undefined) return {};
      const last = record.progressive;
      // Pages repeat a report whose acknowledgement was lost.
      if (last?.assetPos === position && last.localPos === localPos && last.seekId === seekId) return {};
      return { progressive: { atServerMs: nowMs, assetPos: position, localPos, seekId } };
    }
    case "sync":
    case "switch":
    case "external":
      return {};
  }
}

/**
 * For a file that is about to grow. A room that has been waiting at the end of the upload goes on from there;
 * with its old anchor it would skip as much as it has waited.
 */
export function resumeAtEdge(record: PlaybackRecord, nowMs: number): RecordChange {
  const position = servicePositionAt(record, nowMs);
  const isWaiting = record.state === "playing" && position === record.availableUntil;
  return isWaiting ? { anchorPos: position, anchorServerMs: nowMs, anchorAuto: true } : {};
}

/** The server time at which a playing file reaches its end; undefined while it can't end. */
export function endTimeOf(record: PlaybackRecord): number | undefined {
  const { state, loop, duration, anchorPos, anchorServerMs, rate } = record;
  const isComplete = record.sealed || record.pipe === "webrtc";
  if (state !== "playing" || loop || !duration || !isComplete) return undefined;
  return anchorServerMs + ((duration - anchorPos) / rate) * 1000;
}
