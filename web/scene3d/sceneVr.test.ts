// @vitest-environment jsdom
import { BoxGeometry, EventDispatcher, Group, Mesh, PerspectiveCamera, type WebGLRenderer } from "three";
import { expect, it, vi } from "vitest";
import type { StreamNode, ThreeScene } from "./sceneSdk";
import { SceneVr } from "./sceneVr";

it("puts the model before the viewer's eyes for a VR session, and then back where it was", async () => {
  const input = { enableVr: true };
  const end = vi.fn();
  vi.spyOn(console, "info").mockReturnValue();
  Object.assign(navigator, { xr: { isSessionSupported: async () => true } });
  const xr = Object.assign(new EventDispatcher<{ sessionstart: object; sessionend: object }>(), {
    getSession: () => ({ end }),
    setReferenceSpaceType() {},
  });
  const modelRoot = new Group();
  modelRoot.position.set(1, 2, 3);
  modelRoot.add(new Mesh(new BoxGeometry()));
  const container = document.createElement("div");
  const vr = new SceneVr(
    {
      container,
      renderer: { xr } as unknown as WebGLRenderer,
      scene: { ready: Promise.resolve(), miris: { _setXRModeActive() {} } } as unknown as ThreeScene,
      camera: new PerspectiveCamera(),
      modelRoot,
      stream: { getBounds() {}, _update() {} } as unknown as StreamNode,
    },
    () => {},
    () => input,
  );
  await vr.offer();
  xr.dispatchEvent({ type: "sessionstart" });
  expect(modelRoot.position.toArray()).toEqual([0, 1.6, expect.closeTo(-Math.sqrt(14))]);
  xr.dispatchEvent({ type: "sessionend" });
  expect(modelRoot.position.toArray()).toEqual([1, 2, 3]);

  expect(container.childElementCount).toBe(1);
  input.enableVr = false;
  vr.applySettings();
  expect(end).toHaveBeenCalledOnce();
  expect(container.childElementCount, "nor is VR offered").toBe(0);
});
