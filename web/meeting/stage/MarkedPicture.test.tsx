// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { MarkedPicture } from "./MarkedPicture";

it.each([
  ["keeps the browser's menu from a picture without a text", "video", false],
  ["leaves it to the field in which somebody writes on the picture", "input", true],
])("%s", (_rule, selector, opens) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const page = document.createElement("div");
  const root = createRoot(page);
  onTestFinished(() => act(() => root.unmount()));
  act(() =>
    root.render(
      <MarkedPicture videoRef={null} watermark={undefined} hasPicture>
        {/* biome-ignore lint/a11y/useMediaCaption: it shows nothing */}
        <video />
        <input />
      </MarkedPicture>,
    ),
  );
  const click = new MouseEvent("contextmenu", { bubbles: true, cancelable: true });
  page.querySelector(selector)?.dispatchEvent(click);
  expect(click.defaultPrevented).toBe(!opens);
});
