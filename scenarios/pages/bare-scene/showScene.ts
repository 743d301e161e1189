import { SparkRenderer, SplatFileType, SplatMesh } from "@sparkjsdev/spark";
import { PerspectiveCamera, Scene, WebGLRenderer } from "three";

export async function showScene(fileBytes: ArrayBuffer): Promise<void> {
  const renderer = new WebGLRenderer({ antialias: true, alpha: false, preserveDrawingBuffer: true });
  renderer.setSize(innerWidth, innerHeight);
  document.body.append(renderer.domElement);
  const camera = new PerspectiveCamera(60, innerWidth / innerHeight, 0.01, 100);
  camera.position.set(1, 1, 1).setLength(2);
  camera.lookAt(0, 0, 0);
  const scene = new Scene();
  const splats = new SplatMesh({ fileBytes, fileType: SplatFileType.SPLAT });
  splats.rotation.x = Math.PI;
  scene.add(new SparkRenderer({ renderer, enableLod: false }), splats);
  await splats.initialized;
  renderer.setAnimationLoop(() => {
    if ("turning" in window) splats.rotation.y += 0.02;
    renderer.render(scene, camera);
  });
}
