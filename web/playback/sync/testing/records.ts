import type {
  PlaybackRecord,
  PlaybackRecordCommand,
  PlaybackRecordReply,
} from "../../../realtime/events/playback";

/** A complete 60 s file in room "r1", paused at 10 s. */
export const testRecord = (fields: Partial<PlaybackRecord> = {}): PlaybackRecord => ({
  v: 1,
  roomId: "r1",
  epoch: 3,
  version: 1,
  assetId: "clip",
  kind: "file",
  pipe: "hls",
  state: "paused",
  anchorPos: 10,
  anchorServerMs: 0,
  rate: 1,
  loop: false,
  duration: 60,
  sealed: true,
  ...fields,
});

/** Keeps the commands it is given until the test replies to them. */
export class ScriptedSocket {
  connected = true;
  readonly sent: { body: PlaybackRecordCommand; reply(reply?: PlaybackRecordReply): void }[] = [];

  emit(_event: string, body: unknown, reply: (reply: unknown) => void): void {
    this.sent.push({ body: body as PlaybackRecordCommand, reply });
  }

  bodies(action?: PlaybackRecordCommand["action"]): PlaybackRecordCommand[] {
    return this.sent.map(({ body }) => body).filter((body) => !action || body.action === action);
  }
}
