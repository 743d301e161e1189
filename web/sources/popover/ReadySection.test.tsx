// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { queryClient } from "../../stores/queryClient";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import type { useReadyToPresentItems } from "../ready/useReadyToPresentItems";
import { ReadySection } from "./ReadySection";

const items = { ready: [], nowPlaying: null } as unknown as ReturnType<typeof useReadyToPresentItems>;
const pointer = { onPointerOver() {}, onPointerLeave() {} };

it("shows what is learned late of a film only once the mouse has left the list: the next row stays under it", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const ready = ["chosen.mov", "other.mov"].map((name) => ({
    id: name,
    name,
    source: "webrtc",
    status: "ready",
  }));
  const listed = { ...items, ready, selectedId: "chosen.mov" } as unknown as typeof items;
  const heightsAt = async (isPointedAt: boolean) => {
    await act(async () =>
      root.render(
        <QueryClientProvider client={queryClient}>
          <ReadySection items={listed} isPointedAt={isPointedAt} pointer={pointer} />
        </QueryClientProvider>,
      ),
    );
    return ready.map(({ name }) => {
      const row = [...host.querySelectorAll(".flow-root")].find((box) => box.textContent?.includes(name));
      return (row as HTMLElement).style.height;
    });
  };
  await heightsAt(false);
  expect(await heightsAt(true), "the chosen one unfolds").toEqual(["", "0px"]);
  expect(await heightsAt(false)).toEqual(["", ""]);
  act(() => root.unmount());
});

it("lists what was picked also while the mouse is on the list, as it is after a picker", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <ReadySection items={items} isPointedAt pointer={pointer} />
      </QueryClientProvider>,
    ),
  );
  await act(async () => sharedStore.set(selectedSourceAtom, { type: "miris" } as SelectedSource));
  let box = host.querySelector<HTMLElement>("[aria-label^=Remove]");
  expect(box).not.toBeNull();
  for (; box && box !== host; box = box.parentElement) expect(box.style.height).toBe("");
  act(() => root.unmount());
});
