import { ask } from "./hostLine";

interface DisplayGrant {
  audio: boolean;
}

/** The application chooses what a capture shows, in place of the browser's own picker. */
export function letHostPickDisplays(): void {
  // Pages without a secure origin have no media devices.
  if (!navigator.mediaDevices) return;
  const capture = MediaDevices.prototype.getDisplayMedia;
  MediaDevices.prototype.getDisplayMedia = async function getDisplayMedia(options = {}) {
    const grant = (await ask((id) => ({ type: "displayMedia", id, audio: Boolean(options.audio) })).catch(
      () => null,
    )) as DisplayGrant | null;
    if (!grant) throw new DOMException("Permission denied", "NotAllowedError");
    return capture.call(this, { ...options, audio: grant.audio ? (options.audio ?? true) : false });
  };
}
