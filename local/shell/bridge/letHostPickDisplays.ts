import type { DisplayGrant } from "../system/displayChoice";
import { ask, tell } from "./hostChannel";

/** Newer than the types of the browser's interfaces. */
type DisplayOptions = DisplayMediaStreamOptions & { monitorTypeSurfaces?: "include" | "exclude" };

function optionsFor(options: DisplayOptions, { audio, surface }: DisplayGrant): DisplayOptions {
  const video = typeof options.video === "object" ? options.video : {};
  return {
    ...options,
    audio: audio ? (options.audio ?? true) : false,
    ...(surface && {
      video: { ...video, displaySurface: surface },
      monitorTypeSurfaces: surface === "monitor" ? "include" : "exclude",
    }),
  };
}

/** The application chooses what a capture shows, in place of the browser's own picker. */
export function letHostPickDisplays(): void {
  // Pages without a secure origin have no media devices.
  if (!navigator.mediaDevices) return;
  const capture = MediaDevices.prototype.getDisplayMedia;
  MediaDevices.prototype.getDisplayMedia = async function getDisplayMedia(options: DisplayOptions = {}) {
    const grant = (await ask((id) => ({ type: "displayMedia", id })).catch(
      () => null,
    )) as DisplayGrant | null;
    if (!grant) throw new DOMException("Permission denied", "NotAllowedError");
    try {
      return await capture.call(this, optionsFor(options, grant));
    } finally {
      tell({ type: "displayCaptureSettled" });
    }
  };
}
