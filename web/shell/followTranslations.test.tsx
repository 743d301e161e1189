// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { beforeAll, expect, test, vi } from "vitest";
import { followTranslations } from "./followTranslations";

vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
beforeAll(followTranslations);

const host = document.createElement("div");
document.body.append(host);

/** As Chrome does it, in capitals. */
function translate(): void {
  const walker = document.createTreeWalker(host, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  for (const text of texts.filter(({ parentNode }) => parentNode?.nodeName !== "FONT")) {
    const font = document.createElement("font");
    font.textContent = text.data.toUpperCase();
    text.replaceWith(font);
  }
}

const Line = ({ isBusy = false, state = "", note = "" }) => (
  <p>
    {isBusy && <i>...</i>}
    Continue {state}
    {note && <>({note})</>}
  </p>
);

test.each([
  ["an element before a text", {}, { isBusy: true }, "...CONTINUE "],
  ["a changed text, again and again", { state: "off" }, { state: "on" }, "CONTINUE on"],
  ["a removed text", { note: "old" }, {}, "CONTINUE "],
])("on a translated page, React's changes arrive: %s", async (_change, before, after, shown) => {
  const root = createRoot(host);
  const show = (props: typeof before) => act(async () => root.render(<Line {...props} />));
  for (let round = 0; round < 2; round++) {
    await show(before);
    await act(async () => translate());
    await show(after);
    expect(host.textContent).toBe(shown);
  }
  await act(async () => root.unmount());
});
