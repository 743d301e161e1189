/** The browser gives the page no 3D drawing, and won't do so at a second try. */
export class SceneUnsupportedError extends Error {
  override readonly name = "SceneUnsupportedError";

  constructor(cause: unknown) {
    super("No 3D drawing on this device", { cause });
  }
}
