// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { QualityOptionButton, QualityOptions } from "./QualityOptionButton";

it("is one tab stop that begins at the active option, and arrow keys pass over a disabled one", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  act(() =>
    root.render(
      <QualityOptions label="Resolution">
        {["720p", "1080p", "4K"].map((name) => (
          <QualityOptionButton
            key={name}
            active={name === "1080p"}
            disabled={name === "4K"}
            onClick={() => {}}
          >
            {name}
          </QualityOptionButton>
        ))}
      </QualityOptions>,
    ),
  );
  const stops = [...host.querySelectorAll<HTMLElement>("[tabindex='0']")];
  expect(stops).toHaveLength(1);
  act(() => stops[0]?.focus());
  expect(document.activeElement?.textContent).toBe("1080p");
  expect(document.activeElement?.getAttribute("aria-checked")).toBe("true");
  const right = new KeyboardEvent("keydown", { key: "ArrowRight", bubbles: true });
  act(() => void document.activeElement?.dispatchEvent(right));
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe("720p"));
  act(() => root.unmount());
  host.remove();
  vi.unstubAllGlobals();
});
