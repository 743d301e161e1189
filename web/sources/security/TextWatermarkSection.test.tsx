// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { setWatermark } from "../../streaming/setWatermark";
import { TextWatermarkSection } from "./TextWatermarkSection";

it("asks for a text when it is switched on without one", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  act(() => root.render(<TextWatermarkSection />));
  act(() => host.querySelector("button")?.click());
  const field = host.querySelector("input");
  expect(document.activeElement).toBe(field);
  expect(host.textContent).toContain("viewers see no watermark");

  act(() => setWatermark("Reel 3"));
  expect([field?.value, host.textContent?.includes("viewers see no watermark")]).toEqual(["Reel 3", false]);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
