// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useHeldOrder } from "./useHeldOrder";

function List({ names }: { names: string[] }) {
  const { rows, pointer } = useHeldOrder(names, (name) => name);
  return <div {...pointer}>{rows.join(" ")}</div>;
}

it("moves no file under the pointer", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const show = (...names: string[]) => {
    act(() => root.render(<List names={names} />));
    return host.textContent;
  };
  // React makes its enter and leave events from these.
  const point = (type: string, relatedTarget?: Element) => {
    const event = new MouseEvent(type, { bubbles: true, relatedTarget });
    act(() => void host.firstElementChild?.dispatchEvent(event));
  };
  show("a", "b", "c");
  // The list has appeared under the pointer, in place of something else on the page.
  point("pointerover", host);
  expect(show("d", "b", "a")).toBe("a b d");
  point("pointerout");
  expect(host.textContent).toBe("d b a");
  act(() => root.unmount());
});
