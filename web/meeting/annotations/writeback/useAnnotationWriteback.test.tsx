// @vitest-environment jsdom
import { act, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { AnnotationCommit } from "../../../realtime/events/annotations";
import { StrokeRecord } from "../../../realtime/events/drawing";
import { connectWebSocket } from "../../../realtime/socket";
import { testSocket } from "../../../realtime/testSocket";
import { stubResizeObserver } from "../../../ui/testResizeObserver";
import { DrawingOverlay } from "../DrawingOverlay";
import { StrokeManager } from "../strokeManager";
import type { DrawingTool } from "../useDrawingControls";
import { useAnnotationWriteback } from "./useAnnotationWriteback";

const sent: string[] = [];
const commits: AnnotationCommit[] = [];
vi.mock("socket.io-client", () => import("../../../realtime/testSocket"));
connectWebSocket("iris");
testSocket().open("a");
testSocket().on("annotation-writeback-query", (_body, reply) => {
  sent.push("annotation-writeback-query");
  reply({ enabled: true });
});
testSocket().on("annotation-commit", (body, reply) => {
  sent.push("annotation-commit");
  commits.push(body);
  reply({ forwarded: true });
});

const video = {
  videoRef: { current: null },
  getMediaTimeSec: () => 20,
  isCaptureBlocked: true,
  isSaved: true,
  isDrawing: true,
};
let stage: ReturnType<typeof useAnnotationWriteback>;

function Stage({ assetId, videoRoomId }: { assetId: string; videoRoomId: string }) {
  stage = useAnnotationWriteback({ videoRoomId, isDAM: true, assetId, ...video });
  return null;
}

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  sent.length = 0;
  commits.length = 0;
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("sends a drawing at once when the room shows the next file, or the stage another room", async () => {
  const root = createRoot(document.createElement("div"));
  const show = (assetId: string, videoRoomId = "7") =>
    act(async () => root.render(<Stage {...{ assetId, videoRoomId }} />));
  const points = [{ x: 0, y: 0, timestamp: 0 }];
  const draw = () => stage.onLocalStroke(StrokeRecord.parse({ id: "1", ttl: 0, createdAt: 0, points }));

  await show("first");
  draw();
  await show("second");
  await vi.advanceTimersByTimeAsync(100);
  expect(sent).toEqual(["annotation-writeback-query", "annotation-commit"]);

  draw();
  await show("third", "8");
  await vi.advanceTimersByTimeAsync(5000);
  expect(commits.map(({ streamId }) => streamId)).toEqual(["7", "7"]);
  act(() => root.unmount());
});

const videoRef = { current: document.createElement("video") };
const strokes = new StrokeManager();
const share = vi.fn();

/** The next film takes the overlay away until it has a picture. */
function FilmStage({ assetId, tool }: { assetId: string; tool: DrawingTool }) {
  const { onLocalStroke, keepInterrupted, holdCommit, holdForLine } = useAnnotationWriteback({
    ...{ ...video, videoRoomId: "7", isDAM: true, assetId, videoRef },
  });
  return (
    assetId === "first" && (
      <DrawingOverlay
        {...{ videoRef, strokes, tool, color: "#FFCC00" }}
        onStrokeComplete={(draft) => {
          share(draft);
          onLocalStroke(draft as StrokeRecord);
          return draft as StrokeRecord;
        }}
        onMarkInterrupted={keepInterrupted}
        onTextEditingChange={holdCommit}
        onLineDrawingChange={holdForLine}
      />
    )
  );
}

it.each<[string, DrawingTool, string | null, object[]]>([
  ["saves the text that is being typed", "text", " Too dark ", [{ texts: [{ text: "Too dark" }] }]],
  ["saves no empty text", "text", " ", []],
  ["saves the line that is being drawn", "pen", null, [{ strokeCount: 1 }]],
])("%s when the next film comes, and shows it to nobody there", async (_rule, tool, typed, expected) => {
  stubResizeObserver();
  HTMLCanvasElement.prototype.setPointerCapture = () => {};
  const box = { left: 0, top: 0, width: 160, height: 90 } as DOMRect;
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue(box);
  vi.spyOn(HTMLVideoElement.prototype, "videoWidth", "get").mockReturnValue(1600);
  vi.spyOn(HTMLVideoElement.prototype, "videoHeight", "get").mockReturnValue(900);
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  const show = (assetId: string) =>
    act(async () =>
      root.render(
        <StrictMode>
          <FilmStage {...{ assetId, tool }} />
        </StrictMode>,
      ),
    );
  const point = (type: string, clientX: number) =>
    act(async () => {
      const place = { clientX, clientY: 45, isPrimary: true };
      page.querySelector("canvas")?.dispatchEvent(new PointerEvent(type, { bubbles: true, ...place }));
    });

  await show("first");
  await point("pointerdown", 80);
  await point("pointermove", 120);
  const field = page.querySelector("input");
  await act(async () => {
    if (!field) return;
    // React overlooks a value that is set on the element itself.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, typed);
    field.dispatchEvent(new Event("input", { bubbles: true }));
  });
  await show("second");
  await vi.advanceTimersByTimeAsync(100);
  expect(commits).toMatchObject(expected);
  expect(commits).toHaveLength(expected.length);
  expect(share).not.toHaveBeenCalled();
  act(() => root.unmount());
});
