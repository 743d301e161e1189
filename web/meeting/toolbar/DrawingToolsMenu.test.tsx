// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { DrawingToolsMenu } from "./DrawingToolsMenu";

it("gives the chosen colour, and keeps the keyboard focus in the menu when the chosen colour goes with its palette", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const onColorChange = vi.fn();
  const press = (label: string) =>
    act(() => {
      const button = host.querySelector<HTMLElement>(`[aria-label="${label}"]`);
      button?.focus();
      button?.click();
    });
  act(() =>
    root.render(
      <DrawingToolsMenu
        isDrawing
        onToggleDrawing={() => {}}
        tool="pen"
        onSelectTool={() => {}}
        color="#ffffff"
        onColorChange={onColorChange}
        isOverSeekBar
      />,
    ),
  );
  press("Stop drawing");
  press("Colour");
  press("Colour #34C759");
  expect(host.querySelector('[aria-label="Colour #34C759"]')).toBeNull();
  expect(document.activeElement?.getAttribute("aria-label")).toBe("Colour");
  expect(onColorChange).toHaveBeenCalledWith("#34C759");
  act(() => root.unmount());
});
