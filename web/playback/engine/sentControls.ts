import type { PlaybackRecord, PlaybackRecordReply } from "../../realtime/events/playback";
import type { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { buildPlaybackCommand, type PlaybackControl } from "../sync/reconcilePlaybackRecord";
import { type RecordAnchor, reanchorCommand, recordAnchorOf } from "./drift/stallReanchor";
import type { ControlEffect } from "./reducer/engineState";

const SELF_POSITION_MS = 5000;
const UNANSWERED_RELEASE_MS = 3000;

interface SelfPosition {
  pos: number;
  /** Monotonic. */
  at: number;
}

interface SentControl {
  control: PlaybackControl;
  /** The anchor position that it asks for; play and loop ask for none. */
  position: number | undefined;
}

/** Sends this page's controls and remembers them, so that their records can be told from other people's. */
export class SentControls {
  /** The anchor that this page's last accepted command produced. */
  ownAnchor: RecordAnchor | null = null;
  /** How many controls were ever sent. */
  count = 0;
  private inFlight: SentControl[] = [];
  /** The controls with a position since the last time that none was in flight, oldest first. */
  private burst: SentControl[] = [];
  private selfAnchor: SelfPosition | null = null;
  private selfPause: SelfPosition | null = null;

  constructor(
    private readonly roomId: string,
    /** Called whenever a control stops being in flight, with whether the room has carried it out. */
    private readonly onReleased: (isDone: boolean) => void,
  ) {}

  async send(channel: PlaybackRecordChannel, effect: ControlEffect): Promise<void> {
    const { control, videoTime, intent } = effect;
    const command = buildPlaybackCommand(control, videoTime, intent.loop);
    const sent = { control, position: command.position ?? command.pauseAtFileTime };
    if (command.position !== undefined) this.noteSelfAnchor(command.position);
    if (command.pauseAtFileTime !== undefined) this.selfPause = stamped(command.pauseAtFileTime);
    if (!this.controlInFlight()) this.burst = [];
    if (sent.position !== undefined) this.burst.push(sent);
    this.inFlight.push(sent);
    this.count += 1;

    const { ack } = await channel.control(this.roomId, command);
    if (ack) this.noteOwnAnchor(ack);
    else await this.nextRecordOrTimeout(channel);
    this.inFlight = this.inFlight.filter((other) => other !== sent);
    // The film still played when its loop was switched on, but the room has come to the end first. What was pressed since
    // then counts more.
    const isLate = control === "loop" && intent.loop && intent.play && ack?.record?.state === "ended";
    if (isLate && ack.ok && !this.controlInFlight()) void this.send(channel, { ...effect, control: "play" });
    this.onReleased(ack?.ok === true);
  }

  /** Moves the room back to `position`. Resolves with the new anchor, or null when the room did not move. */
  async reanchor(channel: PlaybackRecordChannel, position: number): Promise<RecordAnchor | null> {
    this.noteSelfAnchor(position);
    const { ack } = await channel.control(this.roomId, reanchorCommand(position));
    return this.noteOwnAnchor(ack);
  }

  noteSelfAnchor(position: number): void {
    this.selfAnchor = stamped(position);
  }

  selfAnchorPos(): number | null {
    return recent(this.selfAnchor);
  }

  selfPausePos(): number | null {
    return recent(this.selfPause);
  }

  controlInFlight(): boolean {
    return this.inFlight.length > 0;
  }

  playPauseInFlight(): boolean {
    return this.inFlight.some(({ control }) => control === "play" || control === "pause");
  }

  /** The record answers a step or seek of this page that a later, unanswered one has already replaced. */
  isOvertaken({ anchorPos }: PlaybackRecord): boolean {
    const latest = this.burst.at(-1);
    if (!latest || !this.inFlight.includes(latest) || latest.position === anchorPos) return false;
    return this.burst.some(({ position }) => position === anchorPos);
  }

  private noteOwnAnchor(reply: PlaybackRecordReply | undefined): RecordAnchor | null {
    if (!reply?.ok || reply.record?.kind !== "file") return null;
    this.ownAnchor = recordAnchorOf(reply.record);
    return this.ownAnchor;
  }

  private nextRecordOrTimeout(channel: PlaybackRecordChannel): Promise<void> {
    return new Promise((resolve) => {
      const finish = () => {
        clearTimeout(timeout);
        unsubscribe();
        resolve();
      };
      const timeout = setTimeout(finish, UNANSWERED_RELEASE_MS);
      const unsubscribe = channel.store(this.roomId).subscribe(finish, finish);
    });
  }
}

const stamped = (pos: number): SelfPosition => ({ pos, at: performance.now() });

const recent = (position: SelfPosition | null) =>
  position && performance.now() - position.at < SELF_POSITION_MS ? position.pos : null;
