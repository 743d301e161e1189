import { delay } from "../../../lib/delay";
import {
  captureVideoFrameCanvas,
  encodeCanvasJpegUnderLimit,
} from "../../../overlays/drawing/annotationImages";
import { type Annotation, drawAnnotations } from "../../../overlays/drawing/paintAnnotations";
import { frameDurationFromFps, frameTimeForReaders } from "../../../playback/sync/frameMath";
import { declaredFrameRate } from "../../../playback/sync/timeMapping";
import {
  type AnnotationCommit,
  AnnotationWritebackEvent,
  annotationAcks,
  COMMIT_DELAY_MS,
} from "../../../realtime/events/annotations";
import type { StrokeRecord } from "../../../realtime/events/drawing";
import { requestReply } from "../../../realtime/requestReply";
import { connectedSocket, getSocketId } from "../../../realtime/socket";
import { sharedStore } from "../../../stores/sharedStore";
import { toast } from "../../../ui/toast";
import { shownDrawingToolsAtom } from "../useDrawingControls";
import { MAX_COMMIT_STROKES, normalizeCommitStrokes, normalizeCommitTexts } from "./annotationCommit";
import { awaitResult, NO_REPLY_TEXT } from "./writebackResults";

const MAX_WAITS_FOR_TOOL = 3;
/** Until all pages have connected again after an outage, and know what the room shows. */
const RETURN_MS = 10_000;
export const QUERY_REPLY_MS = 5000;
const COMMIT_REPLY_MS = 15_000;

const WRITEBACK_REFUSAL_TEXTS: Readonly<Record<string, string>> = {
  rate_limited: "Too many annotations in a short time. Try again in a minute.",
  no_draw_permission: "You do not have permission to draw on this stream.",
  writeback_disabled: "The presenter is no longer saving annotations.",
  invalid_image: "The captured frame was too large to send.",
};
const UNREACHABLE_TEXT = "The presenter could not be reached.";

export interface AnnotatedVideo {
  /** The room that is watched. */
  streamId: string;
  element(): HTMLVideoElement | null;
  getMediaTimeSec(): number;
  /** A protected or marked frame must not leave the page. */
  isCaptureBlocked: boolean;
  /** The viewer reads that annotations are saved. */
  isSaved: boolean;
  isDrawing: boolean;
}

interface PendingAnnotation {
  annotationId: string;
  mediaTimeSec: number;
  /** The frame that was drawn on. */
  frame: HTMLCanvasElement | null;
  /** The element's own time at that frame. */
  elementTime: number;
  /** The viewer counts on it being saved. */
  isSaved: boolean;
  strokes: Annotation[];
}

/** Gathers what this viewer draws on a file, and sends it to the presenter's review tool once they pause. */
export class AnnotationCollector {
  private pending: PendingAnnotation | null = null;
  private isHeld = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private cancellations = 0;
  private files = 0;
  private shownAt = performance.now();

  constructor(private readonly video: AnnotatedVideo) {}

  add(stroke: StrokeRecord): void {
    const { frame, strokes } = this.annotate(stroke.points[0]?.timestamp);
    strokes.push(stroke);
    // Without a picture, the next line would be in no note.
    if (!frame && strokes.length >= MAX_COMMIT_STROKES) void this.commit();
    else this.arm();
  }

  /**
   * Adds a mark whose video was replaced while it was being drawn. Without a pending note it is dropped. Returns whether its
   * author can expect it to be saved.
   */
  addInterrupted(mark: Annotation): boolean {
    this.pending?.strokes.push(mark);
    return this.pending?.isSaved === true;
  }

  /** Nothing is sent while a text is being typed. */
  hold(isHeld: boolean): void {
    if (isHeld) this.annotate();
    // After a click or an abandoned text, the next mark gets a frame of its own.
    else if (this.pending?.strokes.length === 0) this.pending = null;
    this.isHeld = isHeld;
    this.arm();
  }

  /** The same while a line is being drawn. The line stays with the paused frame that it was begun on. */
  holdForLine(isDrawing: boolean): void {
    // A moving video is often paused for a line that has already been begun, which then belongs to that frame.
    this.hold(isDrawing && this.video.element()?.paused === true);
    if (isDrawing) clearTimeout(this.timer);
  }

  /**
   * The room shows another file, or the stage another room. The presenter's page knows by the time of arrival which file a
   * drawing belongs to, so it has to be sent now.
   */
  finishFile(): void {
    clearTimeout(this.timer);
    this.isHeld = false;
    void this.commit();
    this.files += 1;
    this.shownAt = performance.now();
  }

  cancel(): void {
    clearTimeout(this.timer);
    this.pending = null;
    this.cancellations += 1;
  }

  /** What is drawn on another paused frame is a note of its own. A text stays with the frame it was begun on. */
  private annotate(firstPointAtMs?: number): PendingAnnotation {
    // Before that, it would pass for a drawing on the former file.
    const earliestMs = this.shownAt + COMMIT_DELAY_MS - performance.now();
    if (!this.isHeld && this.isOnOtherFrame()) void this.commit(earliestMs);
    this.pending ??= this.begin(firstPointAtMs);
    return this.pending;
  }

  private isOnOtherFrame(): boolean {
    const video = this.video.element();
    if (!this.pending || !video?.paused) return false;
    // A paused element may still be moved within its frame.
    const halfFrame = frameDurationFromFps(declaredFrameRate(video)) / 2;
    return Math.abs(video.currentTime - this.pending.elementTime) > halfFrame;
  }

  private arm(waits = 0): void {
    clearTimeout(this.timer);
    if (!this.pending || this.isHeld) return;
    this.timer = setTimeout(() => {
      // Whoever chooses another tool goes on with the same note. On a tablet, that interrupts the drawing. But a mouse that has
      // ended it may rest on that button, and a finger that draws leaves it the focus: both keep the tools open.
      const longest = this.video.isDrawing ? MAX_WAITS_FOR_TOOL : 1;
      if (sharedStore.get(shownDrawingToolsAtom) !== "nothing" && waits < longest) this.arm(waits + 1);
      else void this.commit();
    }, COMMIT_DELAY_MS);
  }

  /** While the video plays, it has moved on since the first point. */
  private begin(firstPointAtMs?: number): PendingAnnotation {
    const video = this.video.element();
    const isPlaying = video !== null && !video.paused;
    const elapsedSeconds =
      isPlaying && firstPointAtMs ? ((Date.now() - firstPointAtMs) / 1000) * (video.playbackRate || 1) : 0;
    const mediaTimeSec = Math.max(0, this.video.getMediaTimeSec() - elapsedSeconds);
    const annotation: PendingAnnotation = {
      annotationId: crypto.randomUUID(),
      mediaTimeSec: frameTimeForReaders(mediaTimeSec, video && declaredFrameRate(video)),
      frame: this.captureFrame(),
      elementTime: video?.currentTime ?? 0,
      isSaved: this.video.isSaved,
      strokes: [],
    };
    // The frame of a seek can't be read before its end.
    const captureLate = () => {
      if (this.pending === annotation && !this.isOnOtherFrame()) annotation.frame = this.captureFrame();
    };
    if (video?.seeking && !annotation.frame) video.addEventListener("seeked", captureLate, { once: true });
    return annotation;
  }

  private captureFrame(): HTMLCanvasElement | null {
    const video = this.video.element();
    return video && !this.video.isCaptureBlocked ? captureVideoFrameCanvas(video) : null;
  }

  private async commit(delayMs = 0): Promise<void> {
    const { pending: annotation, cancellations, files } = this;
    this.pending = null;
    if (!annotation?.strokes.length) return;
    const isCancelled = () => cancellations !== this.cancellations;
    if (delayMs > 0) await delay(delayMs);
    const querySaving = async () => (isCancelled() ? null : this.querySaving());
    // There is also no reply while the page hasn't noticed yet that its connection is dead.
    let state = await querySaving();
    const isLate = state === null;
    while (!state && !isCancelled() && files === this.files) {
      const connectionId = getSocketId();
      await delay(connectionId ? RETURN_MS : COMMIT_DELAY_MS);
      // The presenter's page may return later than this one.
      if (connectionId && connectionId === getSocketId()) state = await querySaving();
    }
    if (isCancelled()) return;
    // Late, it would pass for a drawing on the next file.
    const isMissed = isLate && files !== this.files;
    if (state?.enabled && !isMissed) await this.send(annotation);
    else if (annotation.isSaved)
      toast.warning(
        "Annotation not saved",
        state?.enabled === false ? WRITEBACK_REFUSAL_TEXTS.writeback_disabled : UNREACHABLE_TEXT,
      );
  }

  private async querySaving() {
    if (!connectedSocket()) return null;
    return requestReply(
      AnnotationWritebackEvent.QUERY,
      { streamId: this.video.streamId },
      { reply: annotationAcks[AnnotationWritebackEvent.QUERY], timeoutMs: QUERY_REPLY_MS },
    );
  }

  private async send(annotation: PendingAnnotation): Promise<void> {
    const reply = await requestReply(
      AnnotationWritebackEvent.COMMIT,
      commitOf(annotation, this.video.streamId),
      {
        reply: annotationAcks[AnnotationWritebackEvent.COMMIT],
        timeoutMs: COMMIT_REPLY_MS,
      },
    );
    if (reply?.forwarded) return awaitResult();
    const reason = reply ? (WRITEBACK_REFUSAL_TEXTS[reply.reason ?? ""] ?? UNREACHABLE_TEXT) : undefined;
    toast.warning("Annotation not saved", reason ?? NO_REPLY_TEXT);
  }
}

function commitOf(annotation: PendingAnnotation, streamId: string): AnnotationCommit {
  const { annotationId, mediaTimeSec, frame, strokes } = annotation;
  const lines = normalizeCommitStrokes(strokes);
  const texts = normalizeCommitTexts(strokes);
  const context = frame?.getContext("2d");
  if (context) drawAnnotations(context, strokes);
  const imageDataUrl = frame && encodeCanvasJpegUnderLimit(frame);
  return {
    streamId,
    annotationId,
    mediaTimeSec,
    strokeCount: lines.length,
    strokes: lines,
    ...(texts.length > 0 && { texts }),
    ...(imageDataUrl && { imageDataUrl }),
  };
}
