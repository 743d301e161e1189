import {
  type PointerEvent,
  type Ref,
  type RefObject,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import {
  type Annotation,
  annotationFont,
  annotationStrokeWidth,
  DEFAULT_TEXT_SIZE,
  drawAnnotations,
  fromNormalized,
  outlineColorOf,
} from "../../overlays/drawing/paintAnnotations";
import { type PictureRect, useVideoContentRect } from "../../overlays/watermark/useVideoContentRect";
import {
  MAX_ANNOTATION_TEXT_LENGTH,
  type StrokePoint,
  type StrokeRecord,
} from "../../realtime/events/drawing";
import { connectedSocket } from "../../realtime/socket";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { isComposing } from "../../ui/isComposing";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { useReportFlag } from "../../ui/useReportFlag";
import { DrawingGeometry } from "./drawingGeometry";
import { Pen } from "./pen";
import type { StrokeManager } from "./strokeManager";
import type { DrawingTool } from "./useDrawingControls";
import type { StrokeDraft } from "./useStageDrawing";

const CURSORS = { pen: "cursor-crosshair", text: "cursor-text" };

/** The overlay shows its stage's marks, which outlive it. */
export interface DrawingOverlayHandle {
  addRemoteStroke(stroke: StrokeRecord): void;
  clearStrokes(): void;
  getStrokes(): StrokeRecord[];
  /** Fits the canvas to the picture, and paints the marks anew. */
  setupCanvas(): void;
}

interface DrawingOverlayProps {
  /** Fills the same container as the overlay, and has a picture. */
  videoRef: RefObject<HTMLVideoElement | null>;
  strokes: StrokeManager;
  /** Null while this participant only watches. */
  tool: DrawingTool | null;
  color: string;
  onStrokeComplete(draft: StrokeDraft): StrokeRecord;
  /**
   * Called with what can't be shared: on unmount the unfinished line or text, which others would see over the next
   * video, and a text whose writer may no longer draw, or has no connection.
   */
  onMarkInterrupted(draft: StrokeDraft): void;
  onTextEditingChange(isEditing: boolean): void;
  /** From the press until the line has been handed over, or dropped. */
  onLineDrawingChange(isDrawing: boolean): void;
  ref?: Ref<DrawingOverlayHandle>;
}

interface OpenText {
  anchor: StrokePoint;
  value: string;
}

/** Shows everybody's marks over the picture, and takes this participant's lines and texts. */
export function DrawingOverlay(props: DrawingOverlayProps) {
  const { videoRef, strokes, tool, color, onTextEditingChange, onLineDrawingChange, ref } = props;
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const picture = useVideoContentRect(videoRef, canvasRef);
  const [text, setText] = useState<OpenText | null>(null);
  const latest = useRef({ ...props, picture, text });
  latest.current = { ...props, picture, text };

  const [pen] = useState(
    () =>
      new Pen((points, isLast) => {
        const stroke = latest.current.onStrokeComplete({ points, color: latest.current.color });
        if (isLast) trackDrawing(stroke, { strokeLength: points.length });
      }),
  );

  // Runs before the effects below, whose end gives up a note that is still empty.
  useLayoutEffect(
    () => () => {
      const { text, color, onMarkInterrupted } = latest.current;
      const draft = text && textDraft(text, color);
      if (draft) onMarkInterrupted(draft);
      if (pen.points.length >= 2) onMarkInterrupted({ points: pen.points, color });
    },
    [pen],
  );

  // Another text starts in the same moment in which the former one ends.
  const anchor = text?.anchor;
  useEffect(() => {
    if (!anchor) return;
    onTextEditingChange(true);
    return () => onTextEditingChange(false);
  }, [anchor, onTextEditingChange]);

  const [isPenDown, setPenDown] = useState(false);
  useReportFlag(isPenDown, onLineDrawingChange);

  const pendingFrame = useRef<number>(undefined);
  const redraw = useCallback(() => {
    pendingFrame.current ??= requestAnimationFrame(() => {
      pendingFrame.current = undefined;
      const { picture, color, videoRef } = latest.current;
      const { current: canvas } = canvasRef;
      const { current: video } = videoRef;
      const line = pen.points.length > 0 ? [{ points: pen.points, color }] : [];
      if (canvas && picture && video) paint(canvas, picture, video, [...strokes.getStrokes(), ...line]);
    });
  }, [pen, strokes]);
  useEffect(() => strokes.onStrokesChanged(redraw), [strokes, redraw]);
  useEffect(() => {
    if (picture) redraw();
  }, [picture, redraw]);
  useImperativeHandle(
    ref,
    () => ({
      addRemoteStroke: (stroke) => strokes.addStroke(stroke),
      clearStrokes: () => strokes.clear(),
      getStrokes: () => strokes.getStrokes(),
      setupCanvas: redraw,
    }),
    [strokes, redraw],
  );

  const closeText = useCallback((shouldCommit: boolean) => {
    const { text, color, onStrokeComplete, onMarkInterrupted } = latest.current;
    // Removing the field blurs it, which would commit the text once more.
    latest.current.text = null;
    setText(null);
    const draft = shouldCommit && text && textDraft(text, color);
    if (!draft) return;
    const isShared = sharedStore.get(meetingPermissionsAtom).canDraw && connectedSocket();
    if (!isShared) return onMarkInterrupted(draft);
    trackDrawing(onStrokeComplete(draft), { tool: "text", textLength: draft.text.length });
  }, []);

  const liftPen = useCallback(() => {
    pen.release();
    setPenDown(false);
    redraw();
  }, [pen, redraw]);

  useEffect(() => {
    if (tool !== "text") closeText(true);
    if (tool === "pen") return;
    // A line cut short by a withdrawn permission would be refused, and only this participant would see it.
    pen.points = [];
    liftPen();
  }, [tool, closeText, pen, liftPen]);

  const pointOf = ({ clientX, clientY }: PointerEvent) =>
    videoRef.current && DrawingGeometry.toNormalized(clientX, clientY, videoRef.current);

  const press = (event: PointerEvent) => {
    const point = pointOf(event);
    if (!point || !event.isPrimary || event.button !== 0) return;
    if (tool === "text") {
      closeText(true);
      setText({ anchor: point, value: "" });
    } else if (pen.pointerId === null || event.pointerType !== "touch") {
      // So a stylus draws alone, whether the palm comes to rest before or after it.
      event.currentTarget.setPointerCapture(event.pointerId);
      pen.press(point, event.pointerId);
      setPenDown(true);
    }
  };

  const move = (event: PointerEvent) => {
    if (event.pointerId !== pen.pointerId) return;
    pen.move(pointOf(event));
    redraw();
  };

  return (
    <>
      <canvas
        ref={canvasRef}
        data-testid="drawing-overlay"
        className={mergeClassNames(
          "absolute inset-0 size-full transition-opacity duration-200 starting:opacity-0",
          tool ? `touch-none ${CURSORS[tool]}` : "pointer-events-none",
        )}
        onPointerDown={press}
        onPointerMove={move}
        onLostPointerCapture={({ pointerId }) => pointerId === pen.pointerId && liftPen()}
        // The press would take the focus from the field that it has just opened.
        onMouseDown={(event) => tool === "text" && event.preventDefault()}
      />
      {text && picture && (
        <TextField
          key={text.anchor.timestamp}
          text={text}
          picture={picture}
          color={color}
          onChange={(value) => setText({ ...text, value })}
          onClose={closeText}
        />
      )}
    </>
  );
}

interface TextFieldProps {
  text: OpenText;
  picture: PictureRect;
  color: string;
  onChange(value: string): void;
  onClose(shouldCommit: boolean): void;
}

function TextField({ text: { anchor, value }, picture, color, onChange, onClose }: TextFieldProps) {
  const { height: displayedPictureHeight } = picture;
  const size = DEFAULT_TEXT_SIZE * displayedPictureHeight;
  const { x: left, y: top } = fromNormalized(anchor, picture);
  const width = `${Math.max(4, value.length + 2)}ch`;
  return (
    <input
      // biome-ignore lint/a11y/noAutofocus: the user has just pressed here in order to type
      autoFocus
      aria-label="Annotation text"
      placeholder="Type…"
      maxLength={MAX_ANNOTATION_TEXT_LENGTH}
      value={value}
      className="absolute bg-transparent"
      style={{
        // Moves to the left as the text will, rather than scroll.
        left: `clamp(${picture.x}px, ${picture.x + picture.width}px - ${width}, ${left}px)`,
        top,
        width,
        maxWidth: picture.width,
        height: size,
        font: annotationFont(size),
        color,
        outline: "1px dashed",
        textShadow: `0 0 ${annotationStrokeWidth(size)}px ${outlineColorOf(color)}`,
      }}
      onChange={(event) => onChange(event.target.value)}
      // Whoever looks something up in another program goes on typing afterwards.
      onBlur={() => document.hasFocus() && onClose(true)}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (isComposing(event)) return;
        if (event.key === "Enter" || event.key === "Escape") onClose(event.key === "Enter");
      }}
    />
  );
}

/** Returns null for an empty text. */
function textDraft({ anchor, value }: OpenText, color: string) {
  const text = value.trim();
  return text ? { kind: "text" as const, text, fontSize: DEFAULT_TEXT_SIZE, points: [anchor], color } : null;
}

function paint(
  canvas: HTMLCanvasElement,
  picture: PictureRect,
  video: HTMLVideoElement,
  annotations: Annotation[],
): void {
  const { clientWidth, clientHeight } = canvas;
  // Without marks there is no backing store, and so no layer to compose over every video frame.
  const scale = annotations.length > 0 ? devicePixelRatio : 0;
  const size = { width: Math.round(clientWidth * scale), height: Math.round(clientHeight * scale) };
  if (canvas.width !== size.width || canvas.height !== size.height) Object.assign(canvas, size);
  const context = scale > 0 && canvas.getContext("2d");
  if (!context) return;
  context.setTransform(scale, 0, 0, scale, 0, 0);
  context.clearRect(0, 0, clientWidth, clientHeight);
  drawAnnotations(context, annotations, picture, (width) =>
    DrawingGeometry.normalizedWidthToPixels(width, video),
  );
}

function trackDrawing({ roomId, userId, color }: StrokeRecord, details: object): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomMakeNewDrawing, { roomId, userId, color, ...details });
}
