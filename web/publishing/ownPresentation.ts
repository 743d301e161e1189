import { untilAborted } from "../../src/shared/untilAborted";
import type { LivePublishKind } from "../analytics/livePublishStorage";
import { endLivePublishes, type LivePublishEndReason } from "../analytics/mediaAnalytics";
import type { PublisherSeat } from "../api/meetingApi";
import { errorMessage } from "../lib/errorMessage";
import type { PipelineState } from "../stores/presentation";
import type { PipelineName, SelectedSource } from "../stores/selectedSource";
import type { FilmStart } from "../streaming/pipelines/pipeline";
import type { HeldSeat } from "../streaming/seat/heldSeat";
import { type Seat, type SeatStart, webrtcError } from "../streaming/seat/publisherSeat";
import { isStartDeclined, StreamingError } from "../streaming/streamingErrors";
import { followCapture } from "./followCapture";
import { hasLiveVideo, ScreenPicker, stopCapture, supersededPick } from "./screenPicker";

/** A capture, or a file that the page plays. */
export type OwnSource =
  | { readonly capture: MediaStream; readonly file?: undefined }
  | { readonly file: File; readonly capture?: undefined };

/** A source that this page holds, from its pick until it has ended. */
export interface Own {
  readonly source: OwnSource;
  /** "ready" waits for its start. */
  phase: Exclude<PipelineState, "idle">;
  /** Known from the moment that the seat is its own. */
  roomId?: string;
  /** Viewers see it, also while it ends. */
  isSeen?: boolean;
}

export interface SenderUse {
  /** Aborted once nobody wants the start any more, and at the latest with `close`. */
  signal: AbortSignal;
  /** Viewers don't get it any more. `isExplained` if the presenter is told of it in another way. */
  onLost(isExplained?: boolean): void;
  /** The source can't be sent any further. */
  onSourceEnded(): void;
}

export interface OpenedSource extends Pick<SeatStart, "option" | "request"> {
  /** Resolves once the gateway or media server has accepted the stream. Viewers may get it a moment later. */
  connect(roomId: string, seat: PublisherSeat): Promise<void>;
}

/**
 * Sends one source, once. It knows only its connection, and owns everything that it creates, so a late step can't affect
 * the next start.
 */
export interface Sender {
  open(film?: FilmStart): Promise<OpenedSource>;
  /** The room is about to show it no more. */
  leaveRoom?(roomId: string, endReason: LivePublishEndReason): void;
  /** What has to happen before and after the release of the seat. Neither may reject. */
  beforeRelease?(): Promise<void>;
  afterRelease?(): Promise<void>;
  /** Can be called twice. */
  close?(): void;
  reportFailure(error: unknown): void;
}

export interface OwnPresentationDeps {
  seat: Pick<Seat, "startConnection" | "giveBackOwn">;
  /** The page's record of its seat. */
  held: Pick<HeldSeat, "record" | "lose" | "whenLost">;
  /** Opens the browser's picker. */
  captureScreen: () => Promise<MediaStream>;
  /** The presentation has ended without the presenter's doing. */
  tellConnectionLost: () => void;
}

interface Route<OwnSender> {
  pipeline: PipelineName;
  /** Of its analytics record. */
  kind: LivePublishKind;
  /** `live` sends what this one takes the place of. */
  send: (source: OwnSource, use: SenderUse, live?: OwnSender) => OwnSender;
  /** The presentation has ended with what it showed. */
  tellSourceEnded: (source: OwnSource) => void;
  /** `first` is what viewers see, or will see first; `latest` was picked last. */
  onChange: (first?: Own, latest?: Own) => void;
}

interface StartOptions {
  /** What was selected for it, in the console. */
  selected?: SelectedSource;
  film?: FilmStart;
}

/**
 * What this page captures or plays by itself, and sends over one kind of connection. What is live ends once the next one
 * has its seat. A source that couldn't be sent, or a capture whose connection was lost, waits for the next start.
 */
export function createOwnPresentation<OwnSender extends Sender>(
  deps: OwnPresentationDeps & Route<OwnSender>,
) {
  interface Entry extends Own {
    readonly lifetime: AbortController;
    sender?: OwnSender;
    /** While it is taken off the air. */
    ending?: Promise<void>;
  }

  const { pipeline, kind, seat, held } = deps;
  const picker = new ScreenPicker(deps.captureScreen);
  /** In this order: what ends, what is live, what takes its place, what waits for its start. */
  let queue: readonly Entry[] = [];
  /** The latest start. One that was stopped may still get a seat, and would take it from the next. */
  let started: Promise<unknown> = Promise.resolve();

  const waiting = () => queue.find(({ phase }) => phase === "ready");
  /** Is live, or about to be. */
  const current = () => queue.find(({ phase }) => phase === "live" || phase === "starting");

  function setQueue(next: readonly Entry[]): void {
    queue = next;
    deps.onChange(queue[0], queue.at(-1));
  }

  function drop(own: Entry, reason?: unknown): void {
    own.lifetime.abort(reason);
    own.sender?.close?.();
    const others = queue.filter((one) => one !== own);
    const { capture } = own.source;
    // It may wait for the next start.
    if (capture && !others.some(({ source }) => source === own.source)) stopCapture(capture);
    setQueue(others);
  }

  /** Has a source wait for its start, in place of what waited before. */
  function choose(source?: OwnSource): void {
    const former = waiting();
    if (source) setQueue([...queue, { source, phase: "ready", lifetime: new AbortController() }]);
    if (former) drop(former);
  }

  /** Has its source wait for the next start, unless something else was picked since. */
  function keep(own: Entry): void {
    const { source } = own;
    if (own === queue.at(-1) && (source.file || hasLiveVideo(source.capture))) choose(source);
  }

  /** Lets the presenter choose what to capture. What is live, or waits, is left alone until then. */
  async function pick(onPicked = () => {}): Promise<MediaStream> {
    const capture = await picker.pick();
    onPicked();
    if (!hasLiveVideo(capture)) {
      stopCapture(capture);
      throw supersededPick;
    }
    const source = { capture };
    followCapture(capture, () => endWithSource(source));
    choose(source);
    return capture;
  }

  /** Once it has a seat, whoever takes or frees one ends it. */
  function callOff(own: Entry, reason?: unknown): void {
    if (!own.roomId && queue.includes(own)) drop(own, reason);
  }

  function leaveRoom({ sender, roomId }: Entry, endReason: LivePublishEndReason): void {
    endLivePublishes({ kinds: [kind], endReason });
    if (roomId) sender?.leaveRoom?.(roomId, endReason);
  }

  async function end(own: Entry, roomId: string, endReason: LivePublishEndReason): Promise<void> {
    own.phase = "stopping";
    leaveRoom(own, endReason);
    // What viewers don't see yet must not go live while its seat is being released.
    if (!own.isSeen) own.lifetime.abort();
    setQueue(queue);
    await own.sender?.beforeRelease?.();
    // By now the room can show what the presenter started on another device.
    if (held.record()?.roomId === roomId) {
      await seat.giveBackOwn(roomId);
      await own.sender?.afterRelease?.();
    }
    drop(own);
  }

  function takeOffAir(
    own: Entry,
    endReason: LivePublishEndReason,
    // What nobody has ended goes on with the next press of Start.
    keepsCapture = endReason === "connection-lost",
  ): void {
    if (keepsCapture && own.source.capture) keep(own);
    if (own.roomId) own.ending = end(own, own.roomId, endReason);
    else drop(own);
  }

  /**
   * It has broken off by itself. If the next one gets the seat, nobody needs to know: the service also ends the former
   * room before this page hears of the next one.
   */
  const unlessReplaced = (own: Entry, act: () => void) =>
    held.whenLost(pipeline, () => own === current() && act());

  function endWithSource(source: OwnSource): void {
    const own = queue.find((one) => one.source === source && one.phase !== "stopping");
    if (!own) return;
    const act = () => {
      if (source.file || own.isSeen) deps.tellSourceEnded(source);
      takeOffAir(own, source.file ? "error" : "stop");
    };
    if (own.roomId) unlessReplaced(own, act);
    else act();
  }

  const endWithConnection = (own: Entry, isExplained: boolean) =>
    unlessReplaced(own, () => {
      const isKnown = held.lose() || isExplained;
      if (!isKnown) deps.tellConnectionLost();
      // What the service has ended on purpose may go on elsewhere.
      takeOffAir(own, "connection-lost", !isKnown);
    });

  async function run(own: Entry, { selected, film }: StartOptions, former: Promise<unknown>): Promise<void> {
    const { source, lifetime } = own;
    const { signal } = lifetime;
    const use: SenderUse = {
      signal,
      onLost: (isExplained = false) => endWithConnection(own, isExplained),
      onSourceEnded: () => endWithSource(source),
    };
    try {
      await former;
      signal.throwIfAborted();
      own.sender = deps.send(source, use, current()?.sender);
      // A film on a drive that doesn't answer must not hold up the next start.
      const { option, request, connect } = await untilAborted(own.sender.open(film), signal);
      const goLive = async (roomId: string, granted: PublisherSeat) => {
        own.roomId = roomId;
        // A closed peer connection never settles its pending promises, and the next start would wait for this one.
        await untilAborted(connect(roomId, granted), signal).catch((error: unknown) => {
          throw error instanceof StreamingError ? error : webrtcError(errorMessage(error), error);
        });
        own.phase = "live";
        own.isSeen = true;
        setQueue(queue);
      };
      const makeWay = () => {
        leaveRoom(own, "switch");
        drop(own);
      };
      await seat.startConnection(
        { pipeline, source: selected, option, request, goLive, close: makeWay },
        signal,
      );
    } catch (error) {
      // Whoever called it off has cleaned up.
      signal.throwIfAborted();
      // Without a seat of its own, what is live goes on, here or in another pipeline.
      if (own.roomId || !held.record()) keep(own);
      drop(own);
      if (!isStartDeclined(error)) own.sender?.reportFailure(error);
      throw error;
    }
  }

  /** Goes live with what waits. Without anything new, it waits for the start that is under way. */
  async function start(options: StartOptions = {}, signal?: AbortSignal): Promise<void> {
    const own = waiting();
    if (!own) return void (await started);
    const former = Promise.all([started, ...queue.map(({ ending }) => ending)]);
    signal?.addEventListener("abort", () => callOff(own, signal.reason));
    own.phase = "starting";
    setQueue(queue);
    const running = run(own, options, former);
    started = running.catch(() => {});
    await running;
  }

  window.addEventListener("pagehide", ({ persisted }) => {
    if (!persisted && current()?.roomId)
      endLivePublishes({ kinds: [kind], endReason: "unload", unloading: true });
  });

  return {
    current,
    pick,
    play(file: File): void {
      picker.supersede();
      if (waiting()?.source.file !== file) choose({ file });
    },
    /** Drops what waits for its start. What is live goes on. */
    forget: () => choose(),
    start,
    /** Resolves when all is torn down. The presenter's own stop also takes back what waits. */
    async stop(endReason: LivePublishEndReason = "stop"): Promise<void> {
      if (endReason === "stop") {
        picker.supersede();
        choose();
      }
      for (const own of queue)
        if (own.phase === "live" || own.phase === "starting") takeOffAir(own, endReason);
      await Promise.all(queue.map(({ ending }) => ending));
    },
    /** The view goes, and nothing can be waited for. */
    disposeOnUnmount(): void {
      const isPresenting = current()?.roomId !== undefined;
      picker.supersede();
      if (isPresenting) endLivePublishes({ kinds: [kind], endReason: "stop" });
      for (const own of queue) if (own.phase !== "stopping") drop(own);
      if (isPresenting) held.lose();
    },
  };
}
