// @vitest-environment jsdom
import { act, useState } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useFallbackFocus } from "./useFallbackFocus";

function Folders() {
  const [folder, open] = useState("Features");
  const list = useFallbackFocus<HTMLElement>(folder);
  return (
    <section ref={list} tabIndex={-1}>
      <button key={folder} type="button" onClick={() => open("Trailers")}>
        {folder}
      </button>
    </section>
  );
}

it("takes the focus from a button that its own press removes, and from nothing else", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  act(() => root.render(<Folders />));
  expect(document.activeElement).toBe(document.body);
  const button = host.querySelector("button");
  button?.focus();
  act(() => button?.click());
  expect(document.activeElement).toBe(host.querySelector("section"));
  act(() => root.unmount());
});
