/*
 * Ties seats, files and client connections together around one record per room. Taking a seat with
 * a DAM file, switching files, or the first report of a real-time file begins a new epoch.
 * Commands and file growth go through `records.change`, and the end of a seat or a cleared
 * real-time state removes the record. Stored records come back through the callback given to
 * `openPlaybackRecords`, which pushes them to the seat's audience, so code that changes a record
 * doesn't push it itself. `runCommand` also returns the record to the sender, and `faults` can
 * delay or drop what goes out.
 */
import { streamNameFromFile } from "../../../web/lib/fileNames";
import { PLAYBACK_PROTOCOL_VERSION } from "../../../web/playback/sync/playbackRecord";
import type {
  PlaybackRecord,
  PlaybackRecordCommand,
  PlaybackRecordReply,
} from "../../../web/realtime/events/playback";
import type { WebrtcPlaybackState } from "../../../web/realtime/events/streams";
import { SourceType, StreamMode } from "../../../web/stores/vocabulary";
import type { Connection } from "../channel/eventChannel";
import type { FileRef, PresentableFile } from "../media/presentableFiles";
import { protectionRefusal } from "../meeting/protectionRules";
import type { Seat } from "../meeting/seats";
import type { Service } from "../service";
import { openControlGrants } from "./controlGrants";
import { PlaybackFaults } from "./playbackFaults";
import { openPlaybackRecords } from "./playbackRecords";
import { describeFile } from "./presentedFile";
import { changeOfCommand, resumeAtEdge } from "./recordRules";

type PlaybackDeps = Pick<Service, "tables" | "channel" | "meetings" | "workspaces" | "files">;

/** Keeps a playback record for each room that shows a file, and takes the commands that change it. */
export function openPlayback({ tables, channel, meetings, workspaces, files }: PlaybackDeps) {
  const { seats, streams } = meetings;
  const grants = openControlGrants(tables.table("playback-control"), channel, meetings);
  const faults = new PlaybackFaults();
  /** Per room, the connections that were given a record: they hear of its removal. */
  const holders = new Map<string, Set<Connection>>();
  const remember = (roomId: string, connection: Connection) =>
    holders.set(roomId, (holders.get(roomId) ?? new Set<Connection>()).add(connection));

  // Runs inside `begin` and `change`, before they return. Connections are noted as holders even if
  // a fault then drops the record, so they still hear of its removal.
  const records = openPlaybackRecords(tables.table("playback-records"), (record) => {
    const seat = seats.byRoom(record.roomId);
    for (const connection of seat ? streams.audienceOf(seat) : []) {
      remember(record.roomId, connection);
      faults.sendRecord(connection, record);
    }
  });

  function removeRecord(roomId: string) {
    const epoch = records.remove(roomId)?.epoch;
    // A room without a record stops here, so a seat that ends after its real-time file was cleared
    // announces nothing twice.
    if (epoch === undefined) return;
    grants.clearRoom(roomId);
    for (const connection of holders.get(roomId) ?? []) {
      connection.send("playback-record-removed", { v: PLAYBACK_PROTOCOL_VERSION, roomId, epoch });
    }
    holders.delete(roomId);
  }
  seats.onEnd((seat) => removeRecord(seat.roomId));

  // ---- buffered files

  const fileOf = (seat: Seat) => seat.damOptions && files.find(seat, seat.damOptions);
  // Without a file the source counts as unsealed and has no duration of its own. `endTimeOf` then
  // gives no end for it, so the record won't turn to "ended" by itself.
  const sourceOf = (assetId: string, file?: PresentableFile) => ({
    pipe: "hls" as const,
    assetId: streamNameFromFile(assetId),
    duration: file?.media.duration,
    availableUntil: file?.availableUntil,
    sealed: file?.sealed ?? false,
  });

  seats.onTake((seat) => {
    const { streamType, damOptions } = seat;
    if (streamType !== StreamMode.DAM || !damOptions) return;
    const source = sourceOf(damOptions.assetId, fileOf(seat));
    // The fallback uses `||`, so a duration of 0 also gives way to the one in the seat's options.
    // The state isn't set, so the room starts paused, at the saved position if there is one.
    records.begin(seat.roomId, {
      ...source,
      duration: source.duration || damOptions.metadataDuration,
      anchorPos: damOptions.playbackState?.videoTime ?? 0,
    });
  });

  streams.addToWatchAnswers((seat) => {
    const [file, record] = [fileOf(seat), records.get(seat.roomId)];
    return file && record && { sourceType: SourceType.DAM, damMetadata: describeFile(file, record) };
  });

  /** Brings the record of a presenter up to date with their file, after it has grown or was completed. */
  function refreshFile(ownerId: string) {
    const seat = seats.get(ownerId);
    const [file, record] = [seat && fileOf(seat), seat && records.get(seat.roomId)];
    if (!seat || !file || !record) return;
    const { roomId } = seat;
    const { sealed, availableUntil } = file;
    const duration = file.media.duration || record.duration;
    // Must come before the new `availableUntil` is stored, because `resumeAtEdge` compares the
    // position with the old one. A room that has waited 12 s at 30 is anchored at 30 now; once the
    // limit is 50, the old anchor would put it at 42.
    if (sealed || availableUntil !== record.availableUntil)
      records.change(roomId, resumeAtEdge(record, Date.now()));
    records.change(roomId, { duration, availableUntil, sealed });
    // `record` is still the object from before the changes, since `change` stores a new one. That
    // makes this a comparison of old and new duration.
    if (!duration || duration === record.duration) return;
    const update = { roomId, assetId: file.media.assetId, duration, durationFinal: sealed };
    streams.tellMeetings(seat, "dam-duration-updated", update);
  }
  files.onChange(refreshFile);

  function switchFile(seat: Seat, target: FileRef): PlaybackRecordReply {
    const { roomId, userId, streamType, drmEnabled } = seat;
    const file = streamType === StreamMode.DAM ? files.find(seat, target) : undefined;
    const defaults = workspaces.bySlug(seat.workspaceSlug)?.defaults ?? {};
    const isPlainFile = file && !file.media.drmProtected;
    const code = protectionRefusal(
      { streamType, damType: target.damType, drmEnabled, isPlainFile },
      defaults,
    );
    // A refusal set through `faults` takes precedence over the code of the protection rules. The
    // presenter's error event carries the specific code, while the reply below has "switch_failed"
    // in each case.
    const refusal = faults.of(userId).refuseSwitch ?? code;
    if (!file || refusal) {
      channel.sendTo(userId, "playback-error", {
        roomId,
        assetId: target.assetId,
        code: refusal ?? "switch_failed",
        error: file ? "This file can't be presented in this room." : "This file is no longer available.",
      });
      return { ok: false, reason: "refused", code: "switch_failed" };
    }
    // `fileOf` reads these options, so from here on watch answers and `refreshFile` find the new
    // file.
    seat.damOptions = target as Seat["damOptions"];
    seats.save(seat);
    // The callback runs before the record is stored and pushed, so viewers are told of the new
    // source, with its epoch, ahead of the first record that belongs to it. The new file starts
    // paused at 0.
    records.begin(roomId, sourceOf(target.assetId, file), (record) => {
      const change = {
        roomId,
        assetId: target.assetId,
        epoch: record.epoch,
        damStats: describeFile(file, record),
      };
      for (const connection of streams.audienceOf(seat)) faults.sendSourceChange(connection, change);
    });
    return { ok: true, record: records.get(roomId) };
  }

  // ---- real-time files

  function followRealTimeFile(state: WebrtcPlaybackState) {
    const { roomId } = state;
    if (state.cleared) return removeRecord(roomId);
    // Names the file within its room, so a later report of the same file can be recognised: file
    // "a" in room "7" gives "webrtc-file:7:a".
    const assetId = `webrtc-file:${roomId}:${state.fileId ?? ""}`;
    // Only a file's first report sets the position. Later ones come from a player that follows the record,
    // and report a pause before its seek: adopted, they would move the room off the pressed frame.
    if (state.persistOnly || records.get(roomId)?.assetId === assetId) return;
    // If this begins as "playing", the stall clock starts too: without an acknowledgement from the
    // presenter, the record turns to "stalled" after 6 s.
    records.begin(roomId, {
      pipe: "webrtc",
      assetId,
      sealed: true,
      state: state.isPlaying ? "playing" : "paused",
      anchorPos: state.currentTime ?? 0,
      duration: state.duration,
      loop: state.isLooping ?? false,
    });
  }

  channel.on("webrtc-playback-state", ({ caller }, state) => {
    const seat = seats.get(caller.id);
    if (seat?.roomId !== state.roomId || seat.streamType !== StreamMode.WebRTC) return;
    // A report marked `persistOnly` is kept on the seat but isn't relayed and begins no record.
    // One that is `cleared` still removes the record, because `followRealTimeFile` checks that
    // first.
    seat.playbackState = state.cleared ? undefined : state;
    seats.save(seat);
    if (!state.persistOnly) streams.tellMeetings(seat, "webrtc-playback-state", state);
    followRealTimeFile(state);
  });

  // ---- commands

  function maySend(connection: Connection, seat: Seat, action: PlaybackRecordCommand["action"]) {
    const { caller, query } = connection;
    if (caller.id === seat.userId) return true;
    const { meetingId = "" } = query;
    // Comes before the "sync" rule, so even reading the record requires a connection whose meeting
    // includes this seat. Beyond that, "switch", "ack" and "progressive" stay with the presenter,
    // and the remaining actions need a control grant.
    if (!streams.inMeeting(meetingId).includes(seat)) return false;
    if (action === "sync") return true;
    if (action === "switch" || action === "ack" || action === "progressive") return false;
    return grants.mayControl(connection, seat);
  }

  function runCommand(connection: Connection, command: PlaybackRecordCommand): PlaybackRecordReply {
    const { roomId, action, assetId, damType } = command;
    if (command.v !== PLAYBACK_PROTOCOL_VERSION) return { ok: false, reason: "unsupported_version" };
    const [seat, record] = [seats.byRoom(roomId), records.get(roomId)];
    if (!seat || !record) return { ok: false, reason: "no_record" };
    if (!maySend(connection, seat, action)) return { ok: false, reason: "forbidden" };
    // Replies from here on can carry the record, so the sender has to hear of its removal even if
    // no push ever reached them.
    remember(roomId, connection);
    // Handled before `mismatchOf`, because a switch names the file to go to, which would count as
    // an "asset_mismatch" against the current record.
    if (action === "switch") return switchFile(seat, { assetId: assetId ?? "", damType: damType ?? "" });
    const reason = mismatchOf(command, record);
    // The current record goes along, so a page that is behind can catch up from the refusal.
    if (reason) return { ok: false, reason, record };

    // An acknowledgement often changes no field, and then `change` does nothing. This call is what
    // moves the stall deadline: heard at 5 s, the publisher has until 11 s.
    if (action === "ack") records.hearPublisher(roomId);
    records.change(roomId, changeOfCommand(record, command, Date.now()));
    const result = records.get(roomId) ?? record;
    // `change` replaces the record object only when a field differs, so the same object means that
    // nothing happened. Pressing play in a playing room thus leaves no activity.
    const activity = result === record ? undefined : activityOf(command);
    if (activity) {
      const { id: actorUserId, name: actorUserName } = connection.caller;
      // Taken from the result, after clamping: a seek to 25 in a file of 20 s is reported as 20.
      const position = result.anchorPos;
      streams.tellMeetings(seat, "playback-activity", {
        roomId,
        action: activity,
        actorUserId,
        actorUserName,
        position,
      });
    }
    return { ok: true, record: result };
  }

  channel.on("playback-command", (connection, command, acknowledge) => {
    if (command.action === "ack" && faults.of(connection.caller.id).dropAcks) return;
    // The command has taken effect before `sendReply` delays or drops the answer, so a lost reply
    // doesn't mean a lost command.
    const reply = runCommand(connection, command);
    faults.sendReply(connection, command, () => acknowledge(reply));
  });

  return { records, faults };
}

export type Playback = ReturnType<typeof openPlayback>;

/** `baseVersion` is never a reason: pages send their next command before the last one is acknowledged. */
function mismatchOf({ action, epoch, assetId, seekId }: PlaybackRecordCommand, record: PlaybackRecord) {
  // Fields the command leaves out aren't checked. The seek id counts only for "progressive", where
  // a report measured before a newer seek would describe the wrong position.
  if (epoch !== undefined && epoch !== record.epoch) return "epoch_mismatch";
  if (assetId !== undefined && assetId !== record.assetId) return "asset_mismatch";
  if (action === "progressive" && seekId !== undefined && seekId !== record.seekId) return "stale_seek";
  return undefined;
}

/** What a person did, as the activity feed names it. */
function activityOf({ action, step, reanchor }: PlaybackRecordCommand) {
  // A re-anchor corrects the position without anyone having asked for a seek, so it isn't shown. A
  // pause that carries a `step` goes by that step's name.
  if (reanchor || !["play", "pause", "seek", "loop"].includes(action)) return undefined;
  return action === "pause" ? (step ?? action) : action;
}
