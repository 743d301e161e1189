const GESTURES = ["pointerdown", "touchend", "keydown"];

/**
 * Starts an element, without its sound if the browser asks for a gesture first: Safari does so for each new element,
 * although the viewer has turned the sound on before. The next gesture brings the sound back.
 */
export async function playMedia(element: HTMLMediaElement): Promise<void> {
  try {
    await element.play();
  } catch (error) {
    if (element.muted || (error as Error).name !== "NotAllowedError") throw error;
    element.muted = true;
    const waiting = new AbortController();
    const restoreSound = () => {
      waiting.abort();
      element.muted = false;
    };
    for (const gesture of GESTURES) {
      window.addEventListener(gesture, restoreSound, { capture: true, signal: waiting.signal });
    }
    await element.play();
  }
}
