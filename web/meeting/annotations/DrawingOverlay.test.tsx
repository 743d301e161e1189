// @vitest-environment jsdom
import { useRef } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, it, vi } from "vitest";
import type { StrokeRecord } from "../../realtime/events/drawing";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { meetingPermissionsAtom, NO_MEETING_PERMISSIONS } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { stubResizeObserver } from "../../ui/testResizeObserver";
import { DrawingOverlay } from "./DrawingOverlay";
import { StrokeManager } from "./strokeManager";
import type { DrawingTool } from "./useDrawingControls";
import type { StrokeDraft } from "./useStageDrawing";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const send = vi.fn((draft: StrokeDraft) => draft as StrokeRecord);
const giveBack = vi.fn();
const reportLine = vi.fn();
const strokes = new StrokeManager();

function Stage({ tool }: { tool: DrawingTool | null }) {
  const videoRef = useRef<HTMLVideoElement>(null);
  return (
    <>
      <video ref={videoRef} muted />
      <DrawingOverlay
        videoRef={videoRef}
        strokes={strokes}
        tool={tool}
        color="#FFCC00"
        onStrokeComplete={send}
        onMarkInterrupted={giveBack}
        onTextEditingChange={() => {}}
        onLineDrawingChange={reportLine}
      />
    </>
  );
}

beforeEach(() => {
  send.mockClear();
  giveBack.mockClear();
  connectWebSocket("robin");
  testSocket().open("1");
  sharedStore.set(meetingPermissionsAtom, { ...NO_MEETING_PERMISSIONS, canDraw: true });
  stubResizeObserver();
  vi.spyOn(HTMLVideoElement.prototype, "videoWidth", "get").mockReturnValue(1600);
  vi.spyOn(HTMLVideoElement.prototype, "videoHeight", "get").mockReturnValue(900);
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue({
    left: 0,
    top: 0,
    width: 160,
    height: 90,
  } as DOMRect);
});

async function openStage(tool: DrawingTool) {
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(<Stage tool={tool} />);
  const canvas = await vi.waitUntil(() => page.querySelector("canvas"));
  const point = (type: string, clientX = 80, pointer: PointerEventInit = {}) =>
    canvas.dispatchEvent(
      new PointerEvent(type, { bubbles: true, isPrimary: true, clientX, clientY: 45, ...pointer }),
    );
  return { page, root, point };
}

it("reports a line from the press until it has been handed over, or the overlay goes away", async () => {
  HTMLCanvasElement.prototype.setPointerCapture = () => {};
  const { root, point } = await openStage("pen");
  const steps: unknown[] = [];
  const expectSteps = (...expected: unknown[]) => vi.waitFor(() => expect(steps).toEqual(expected));
  reportLine.mockImplementation((isDrawing) => steps.push(isDrawing));
  send.mockImplementationOnce((draft) => {
    steps.push("line");
    return draft as StrokeRecord;
  });
  point("pointerdown");
  await expectSteps(true);
  point("pointermove", 120);
  point("lostpointercapture");
  await expectSteps(true, "line", false);
  point("pointerdown");
  await expectSteps(true, "line", false, true);
  root.unmount();
  await expectSteps(true, "line", false, true, false);
});

const STYLUS = { pointerId: 2, pointerType: "pen" };
const PALM = { pointerId: 3, pointerType: "touch" };

it.each<[string, PointerEventInit[]]>([
  ["before", [PALM, STYLUS]],
  ["after", [STYLUS, PALM]],
])("draws with the stylus alone, also with a palm that came to rest %s it", async (_order, pointers) => {
  HTMLCanvasElement.prototype.setPointerCapture = () => {};
  const { root, point } = await openStage("pen");
  for (const pointer of pointers) {
    flushSync(() => point("pointerdown", pointer === PALM ? 16 : 80, pointer));
  }
  const steps: [string, number, PointerEventInit][] = [
    ["pointermove", 24, PALM],
    ["pointermove", 120, STYLUS],
    ["lostpointercapture", 24, PALM],
    ["pointermove", 160, STYLUS],
    ["lostpointercapture", 160, STYLUS],
  ];
  for (const step of steps) flushSync(() => point(...step));
  const lines = send.mock.calls.map(([{ points }]) => points.map(({ x }) => x));
  expect(lines).toEqual([[0.5, 0.75, 1]]);
  root.unmount();
});

it("draws a finger's next line, however soon it follows", async () => {
  HTMLCanvasElement.prototype.setPointerCapture = () => {};
  const { root, point } = await openStage("pen");
  const draw = (from: number, to: number, pointerId: number) => {
    const finger = { pointerId, pointerType: "touch" };
    point("pointerdown", from, finger);
    flushSync(() => {});
    point("pointermove", to, finger);
    point("lostpointercapture", to, finger);
  };
  draw(16, 80, 1);
  draw(80, 160, 2);
  expect(send).toHaveBeenCalledTimes(2);
  root.unmount();
});

async function type(page: HTMLElement, text: string) {
  const field = await vi.waitUntil(() => page.querySelector("input"));
  // React overlooks a value that is set on the element itself.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, text);
  field.dispatchEvent(new Event("input", { bubbles: true }));
  return field;
}

it.each([
  ["may no longer draw", () => sharedStore.set(meetingPermissionsAtom, NO_MEETING_PERMISSIONS)],
  ["has lost the connection", () => testSocket().lose()],
])("gives a text back to a writer who %s", async (_reason, lose) => {
  const { page, root, point } = await openStage("text");
  point("pointerdown");
  await type(page, "brighter");
  lose();
  root.render(<Stage tool={null} />);
  await vi.waitFor(() =>
    expect(giveBack).toHaveBeenCalledWith(expect.objectContaining({ text: "brighter" })),
  );
  root.unmount();
  expect([giveBack, send].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
});

it("sends a text with Enter, but not half of it, nor with the Enter that accepts an input method's suggestion", async () => {
  const { page, root, point } = await openStage("text");
  point("pointerdown");
  const field = await type(page, "暗い");
  const pressEnter = (keyCode: number) =>
    field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", keyCode, bubbles: true }));

  // As in Safari, which has ended the composition by then.
  pressEnter(229);
  expect(send).not.toHaveBeenCalled();

  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  field.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  expect(send, "the writer looks something up in another program").not.toHaveBeenCalled();
  hasFocus.mockRestore();
  pressEnter(13);
  expect(send).toHaveBeenCalledWith(expect.objectContaining({ text: "暗い" }));
  root.unmount();
});
