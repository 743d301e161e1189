// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { forensicEnforcedAtom, forensicEntitledAtom } from "../../policy/securityState";
import { workAtom } from "../../stores/activityState";
import { queryClient } from "../../stores/queryClient";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { noteViewerLoss } from "../../stores/viewerLosses";
import { DialogManager } from "../../ui/DialogManager";
import { type DetachedCapture, setDetachedCapture } from "../presenting/detachedPipeline";
import type { useReadyToPresentItems } from "../ready/useReadyToPresentItems";
import { ReadySection } from "./ReadySection";

const items = { ready: [], nowPlaying: null } as unknown as ReturnType<typeof useReadyToPresentItems>;
const pointer = { onPointerOver() {}, onPointerLeave() {} };

it("tells what is found out late of a film once the mouse has left the list: no row moves under it", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const films = ["chosen", "other"].map((id) => ({
    id,
    name: `${id}.mov`,
    source: "webrtc",
    status: "ready",
  }));
  const listed = { ...items, ready: films, selectedId: "chosen" } as unknown as typeof items;
  const notesWhile = async (isPointedAt: boolean) => {
    const section = <ReadySection items={listed} isPointedAt={isPointedAt} pointer={pointer} />;
    await act(async () =>
      root.render(<QueryClientProvider client={queryClient}>{section}</QueryClientProvider>),
    );
    return host.textContent?.match(/first of \d/g);
  };
  await notesWhile(true);
  act(() => films.forEach(({ id }, index) => void noteViewerLoss(id, { trackCount: index + 2 })));
  expect(await notesWhile(true), "the selected one may unfold").toEqual(["first of 2"]);
  expect(await notesWhile(false)).toEqual(["first of 2", "first of 3"]);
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

it("offers to buffer what goes badly in real time, but not where a buffered film can't be presented", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const film = { id: "1", name: "a.mov", source: "webrtc", status: "ready", keyframeGapSec: 20 };
  const listed = { ...items, ready: [film] } as unknown as typeof items;
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <ReadySection items={listed} isPointedAt={false} pointer={pointer} />
      </QueryClientProvider>,
    ),
  );
  expect(host.textContent).toContain("Seeking won't work well in real time.Buffer it");
  await act(async () => {
    for (const rule of [forensicEntitledAtom, forensicEnforcedAtom]) sharedStore.set(rule, true);
  });
  expect(host.textContent).toContain("Seeking won't work well in real time.");
  expect(host.textContent).not.toContain("Buffer it");
  act(() => root.unmount());
});

it("hides other films' names from the viewers of the whole screen, until they are asked for", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const film = { id: "1", name: "a.mov", source: "webrtc", status: "ready" };
  const listed = { ...items, ready: [film] } as unknown as typeof items;
  const render = (isPointedAt: boolean) =>
    act(async () =>
      root.render(
        <QueryClientProvider client={queryClient}>
          <ReadySection items={listed} isPointedAt={isPointedAt} pointer={pointer} />
        </QueryClientProvider>,
      ),
    );
  await render(false);
  const isListed = () => host.textContent?.includes("a.mov");
  const share = (capture: DetachedCapture | null) =>
    act(async () => {
      setDetachedCapture(capture);
      sharedStore.set(workAtom, capture ? [{ id: Symbol("start"), phase: "starting" }] : []);
    });
  // Not every browser says what is shared.
  for (const label of ["Entire screen", null]) {
    await share({ label });
    expect(isListed()).toBe(false);
    const reveal = [...host.querySelectorAll("button")].find((one) => one.textContent === "Show films");
    await act(async () => reveal?.click());
    expect(isListed()).toBe(true);
    await share(null);
    expect(isListed()).toBe(true);
  }
  await share({ label: "Entire screen" });
  await render(true);
  await share(null);
  expect(isListed(), "nothing appears under the pointer").toBe(false);
  await render(false);
  expect(isListed()).toBe(true);
  await share({ label: "Window" });
  expect(isListed()).toBe(true);
  await share(null);
  act(() => root.unmount());
});

it("asks which cut everybody is to see, and again in the next presentation, however it was answered", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const film = {
    id: "1",
    name: "a.mov",
    cut: "in Monday",
    source: "webrtc",
    status: "ready",
    selectable: true,
  };
  const listed = { ...items, ready: [film], canPick: () => true } as unknown as typeof items;
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <ReadySection items={listed} isPointedAt={false} pointer={pointer} />
        <DialogManager />
      </QueryClientProvider>,
    ),
  );
  const press = (control?: HTMLElement | null) => act(async () => control?.click());
  const question = () => document.querySelector("[role=dialog]");
  const controls = () => [...(question()?.querySelectorAll<HTMLElement>("label, button") ?? [])];
  const asked: boolean[] = [];
  const notes: (string | undefined)[] = [];
  for (const isLive of [true, true, false, true]) {
    act(() => sharedStore.set(workAtom, isLive ? [{ id: Symbol("switch"), phase: "switching" }] : []));
    notes.push(host.textContent?.match(/(screenshare|What you select) goes live at once/)?.[1]);
    await press(
      [...host.querySelectorAll("button")].find(({ textContent }) => textContent?.includes("a.mov")),
    );
    asked.push(question()?.textContent?.includes("Show “a.mov” (in Monday) to everybody?") ?? false);
    for (const name of ["Don't ask again during this presentation", "Show"])
      await press(controls().find(({ textContent }) => textContent === name));
  }
  expect(asked).toEqual([true, false, false, true]);
  expect(notes, "a screenshare is never asked about").toEqual([
    "screenshare",
    "What you select",
    undefined,
    "screenshare",
  ]);
  act(() => root.unmount());
});
