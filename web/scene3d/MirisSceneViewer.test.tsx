// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { MirisSceneViewer } from "./MirisSceneViewer";
import { openSceneView } from "./sceneView";

vi.mock("./sceneView", () => ({
  openSceneView: vi.fn((container: HTMLElement) => {
    const canvas = document.createElement("canvas");
    container.append(canvas);
    return {
      applyControls() {},
      capture: () => null,
      hasVrSession: () => false,
      dispose: () => canvas.remove(),
    };
  }),
}));

it("builds the scene again once the browser has restored a lost drawing context", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  act(() => root.render(<MirisSceneViewer viewerKey="key" uuid="cube" />));
  const former = host.querySelector("canvas");
  act(() => void former?.dispatchEvent(new Event("webglcontextrestored")));
  expect(openSceneView).toHaveBeenCalledTimes(2);
  expect([...host.querySelectorAll("canvas")]).not.toContain(former);
  act(() => root.unmount());
  expect(host.querySelector("canvas")).toBeNull();
});
