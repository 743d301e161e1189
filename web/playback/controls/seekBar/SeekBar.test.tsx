// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { stubResizeObserver } from "../../../ui/testResizeObserver";
import { SeekBar } from "./SeekBar";
import { positionByKey } from "./seekKeys";

it("seeks once for a held key, when it is let go", async () => {
  vi.useFakeTimers();
  stubResizeObserver();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const onSeek = vi.fn();
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  await act(async () =>
    root.render(
      <SeekBar
        duration={3600}
        getTime={() => 60}
        isPlaying={false}
        onSeek={onSeek}
        renderPreview={() => null}
      />,
    ),
  );
  const thumb = host.querySelector("[role=slider]");
  const key = (type: string, repeat = false, name = "PageUp") =>
    act(async () =>
      thumb?.dispatchEvent(new KeyboardEvent(type, { key: name, repeat, bubbles: true, cancelable: true })),
    );
  await key("keydown");
  await key("keyup");
  expect(onSeek.mock.calls).toEqual([[240]]);
  onSeek.mockClear();
  await key("keydown");
  for (let repeats = 0; repeats < 5; repeats += 1) await key("keydown", true);
  expect(onSeek, "the first press").toHaveBeenCalledOnce();
  await key("keyup");
  expect(onSeek.mock.calls.slice(1)).toEqual([[240 + 6 * 180]]);

  await key("keydown", true);
  onSeek.mockClear();
  await key("keydown", false, "PageDown");
  for (const name of ["PageUp", "PageDown"]) await key("keyup", false, name);
  await act(() => vi.advanceTimersByTimeAsync(2_000));
  expect(onSeek, "the other key takes over from a held one").toHaveBeenCalledOnce();
  await act(async () => root.unmount());
  vi.useRealTimers();
});

it("tells a screen reader the position after a key, after a drag and at a pause, not each second", async () => {
  vi.useFakeTimers();
  stubResizeObserver();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  let time = 10;
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const show = (isPlaying: boolean) =>
    act(async () =>
      root.render(
        <SeekBar
          duration={3600}
          getTime={() => time}
          isPlaying={isPlaying}
          onSeek={() => {}}
          renderPreview={() => null}
        />,
      ),
    );
  await show(true);
  const thumb = host.querySelector<HTMLElement>("[role=slider]");
  const spokenAt = (seconds: number) => {
    time = seconds;
    vi.advanceTimersByTime(50);
    return thumb?.getAttribute("aria-valuetext");
  };
  expect(spokenAt(11)).toBe("0:11");
  act(() => thumb?.focus());
  expect(spokenAt(12)).toBe("0:11");
  thumb?.dispatchEvent(new KeyboardEvent("keydown", { key: "Shift", bubbles: true }));
  expect(spokenAt(13)).toBe("0:13");
  expect(spokenAt(14)).toBe("0:13");

  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 3600, 16));
  const point = (type: string, clientX: number) =>
    act(() => host.firstChild?.dispatchEvent(new PointerEvent(type, { clientX, bubbles: true })));
  point("pointerdown", 600);
  point("pointermove", 660);
  point("pointerup", 660);
  expect(spokenAt(660)).toBe("11:00");
  expect(spokenAt(661)).toBe("11:00");
  await show(false);
  expect(spokenAt(662)).toBe("11:02");
  await act(async () => root.unmount());
  vi.useRealTimers();
});

it.each([
  ["ArrowRight", false, 600, 100.1],
  ["ArrowLeft", true, 600, 99],
  ["PageUp", false, 600, 130],
  ["PageDown", false, 110, 90],
  ["End", false, 600, 600],
  ["Tab", false, 600, null],
])("%s, with Shift: %s, in a film of %i s leads from 100 s to %s", (key, shiftKey, duration, position) => {
  expect(positionByKey({ key, shiftKey }, 100, duration)).toBe(position);
});
