// @vitest-environment jsdom
import { useRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { StrokeRecord } from "../../realtime/events/drawing";
import { DrawingOverlay } from "./DrawingOverlay";
import { StrokeManager } from "./strokeManager";
import type { StrokeDraft } from "./useStageDrawing";

const send = vi.fn((draft: StrokeDraft) => draft as StrokeRecord);
const strokes = new StrokeManager(Date.now);

function Stage() {
  const videoRef = useRef<HTMLVideoElement>(null);
  return (
    <>
      <video ref={videoRef} muted />
      <DrawingOverlay
        videoRef={videoRef}
        strokes={strokes}
        tool="text"
        color="#FFCC00"
        onStrokeComplete={send}
        onTextEditingChange={() => {}}
      />
    </>
  );
}

it("sends a text with Enter, but not with the Enter that accepts an input method's suggestion", async () => {
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue({
    left: 0,
    top: 0,
    width: 160,
    height: 90,
  } as DOMRect);
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(<Stage />);
  const canvas = await vi.waitUntil(() => page.querySelector("canvas"));
  const press = { bubbles: true, isPrimary: true, clientX: 80, clientY: 45 };
  canvas.dispatchEvent(new PointerEvent("pointerdown", press));
  const field = await vi.waitUntil(() => page.querySelector("input"));
  // React overlooks a value that is set on the element itself.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, "暗い");
  field.dispatchEvent(new Event("input", { bubbles: true }));
  const pressEnter = (keyCode: number) =>
    field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", keyCode, bubbles: true }));

  // As in Safari, which has ended the composition by then.
  pressEnter(229);
  expect(send).not.toHaveBeenCalled();
  pressEnter(13);
  expect(send).toHaveBeenCalledWith(expect.objectContaining({ text: "暗い" }));
  root.unmount();
});
