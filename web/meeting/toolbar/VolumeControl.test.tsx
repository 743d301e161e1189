// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { sharedStore } from "../../stores/sharedStore";
import { volumeAtom } from "../../stores/viewerSound";
import { useResetViewerVolume } from "./useResetViewerVolume";
import { VolumeControlConnected } from "./VolumeControl";

function Visit({ hasPresentation }: { hasPresentation: boolean }) {
  useResetViewerVolume();
  return hasPresentation && <VolumeControlConnected hasAudio />;
}

test("Unmute brings back the visit's own volume, also in the next presentation", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  let root = createRoot(host);
  const render = (hasPresentation: boolean) =>
    act(() => root.render(<Visit hasPresentation={hasPresentation} />));
  const press = (label: string) => {
    act(() => host.querySelector<HTMLButtonElement>(`[aria-label=${label}]`)?.click());
    return sharedStore.get(volumeAtom);
  };

  render(true);
  expect(press("Unmute")).toBe(0.5);
  act(() => sharedStore.set(volumeAtom, 0.8));
  expect(press("Mute")).toBe(0);
  render(false);
  render(true);
  expect(press("Unmute")).toBe(0.8);

  act(() => root.unmount());
  root = createRoot(host);
  render(true);
  expect(press("Unmute")).toBe(0.5);
  act(() => root.unmount());
});
