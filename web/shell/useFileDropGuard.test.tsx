// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useFileDropGuard } from "./useFileDropGuard";

function Page() {
  useFileDropGuard();
  // biome-ignore lint/a11y/noStaticElementInteractions: as the presenter's preview does
  return <div onDrop={(event) => event.preventDefault()} />;
}

it("keeps the browser from opening a dropped file, and leaves texts and other drops alone", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  act(() => root.render(<Page />));
  const drop = (target: Element | null, type: string) => {
    const dataTransfer = { types: [type], dropEffect: "copy" };
    const event = Object.assign(new Event("drop", { bubbles: true, cancelable: true }), { dataTransfer });
    target?.dispatchEvent(event);
    return [event.defaultPrevented, dataTransfer.dropEffect];
  };
  expect(drop(document.body, "Files")).toEqual([true, "none"]);
  expect(drop(document.body, "text/plain")).toEqual([false, "copy"]);
  expect(drop(host.firstElementChild, "Files"), "taken by the page").toEqual([true, "copy"]);
  act(() => root.unmount());
});
