// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { KeptHeight, keepPlaces, type Place, placeOf, useKeptPlaces } from "./keptPlaces";
import { usePointedAt } from "./usePointedAt";

const film = (text: string) => {
  const [id = "", name = id] = text.split(":");
  return { id, name };
};
const films = (text: string) => text.split(" ").filter(Boolean).map(film);
const IDENTITY = { idOf: ({ id }: { id: string }) => id, nameOf: ({ name }: { name: string }) => name };
type Film = ReturnType<typeof film>;
const textOf = (places: readonly Place<Film>[]) =>
  places.map(({ row, hasLeft }) => (hasLeft ? "_" : row.id)).join(" ");

it.each([
  ["the order changes", "a b c", "c a b", "a b c |"],
  ["one goes on air, and the former one comes back", "b c d", "a c d", "_ c d | a"],
  ["a film is stored, and gets another id", "1:reel b", "b 2:reel", "2 b |"],
  ["one of two with the same name goes", "1:reel 2:reel c", "2:reel c", "_ 2 c |"],
])("keeps each row in its place when %s", (_what, former, listed, kept) => {
  const { places, added } = keepPlaces(films(former).map(placeOf), films(listed), IDENTITY);
  expect(`${textOf(places)} | ${textOf(added.map(placeOf))}`.trim()).toBe(kept);
});

function List({ rows }: { rows: string }) {
  const { isPointedAt, pointer } = usePointedAt();
  const { places, added } = useKeptPlaces(films(rows), isPointedAt, IDENTITY);
  return <div {...pointer}>{`${textOf(places)} | ${textOf(added)}`.trim()}</div>;
}

it("moves nothing while the mouse is on the list, nor for two seconds after a tap", () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  const show = (rows: string) => {
    act(() => root.render(<List rows={rows} />));
    return host.textContent;
  };
  // React makes its enter and leave events from these.
  const point = (type: string, pointerType: string) => {
    const event = Object.assign(new MouseEvent(type, { bubbles: true }), { pointerType });
    act(() => void host.firstElementChild?.dispatchEvent(event));
  };

  show("a b c");
  point("pointerover", "mouse");
  expect(show("a c")).toBe("a _ c |");
  expect(show("c a b")).toBe("a b c |");
  expect(show("d c a b")).toBe("a b c | d");
  expect(show("e c d a")).toBe("a _ c | d e");
  expect(show("e c b a")).toBe("a b c | _ e");
  show("c a b");
  point("pointerout", "mouse");
  expect(host.textContent).toBe("c a b |");

  point("pointerover", "touch");
  point("pointerout", "touch");
  expect(show("a b")).toBe("_ a b |");
  act(() => void vi.advanceTimersByTime(1999));
  expect(host.textContent).toBe("_ a b |");
  act(() => void vi.advanceTimersByTime(1));
  expect(host.textContent).toBe("a b |");
});

it("what stands below a preview stays when something smaller takes its place", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const layout = vi.spyOn(HTMLElement.prototype, "offsetHeight", "get");
  layout.mockImplementation(function (this: HTMLElement) {
    const content = this.style.height === "" ? (this.textContent?.length ?? 0) : 0;
    return Math.max(content, Number.parseInt(this.style.minHeight || "0", 10));
  });
  onTestFinished(() => {
    act(() => root.unmount());
    layout.mockRestore();
    vi.unstubAllGlobals();
  });
  const heightWith = (content: string, props: { isHeld: boolean; mayGrow?: boolean }) => {
    act(() => root.render(<KeptHeight {...props}>{content}</KeptHeight>));
    return (host.firstElementChild as HTMLElement).offsetHeight;
  };
  expect(heightWith("preview", { isHeld: true, mayGrow: true })).toBe(7);
  expect(heightWith("larger preview", { isHeld: true, mayGrow: true })).toBe(14);
  expect(heightWith("playing", { isHeld: true })).toBe(14);
  expect(heightWith("playing, with two switches", { isHeld: true })).toBe(14);
  expect(heightWith("playing", { isHeld: false })).toBe(7);
});
