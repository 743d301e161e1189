import { delay } from "../lib/delay";

const SAFETY_MS = 20_000;
/** Long enough for a viewer's first frame. */
const FIRST_MOMENTS_MS = 1_000;

/**
 * Keeps the loader of the entry page up while anybody holds it and removes it two frames after the
 * last release, so that no blank frame lies between it and the first view. The application owns the first hold.
 */
function createBootLoader() {
  const element = typeof document === "undefined" ? null : document.getElementById("boot-loader");
  let holds = 1;
  let done = element === null;
  let frame = 0;
  let markGone = () => {};
  const gone = done ? Promise.resolve() : new Promise<void>((resolve) => (markGone = resolve));
  const safety = done ? undefined : setTimeout(remove, SAFETY_MS);

  function remove() {
    if (done) return;
    done = true;
    clearTimeout(safety);
    cancelAnimationFrame(frame);
    element?.remove();
    markGone();
  }

  return {
    get isGone() {
      return done;
    },
    /** Settles once the first view can be used. */
    gone,
    /**
     * Resolves shortly after the first view, so that deferred work doesn't compete with it for bandwidth and
     * CPU.
     */
    settled: done ? gone : gone.then(() => delay(FIRST_MOMENTS_MS)),
    hold() {
      if (done) return;
      holds += 1;
      cancelAnimationFrame(frame);
    },
    /** Makes way for a picture that is there before the first view. */
    setHidden: (isHidden: boolean) => void element?.style.setProperty("display", isHidden ? "none" : "flex"),
    release() {
      if (done) return;
      holds = Math.max(0, holds - 1);
      if (holds > 0) return;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(remove);
      });
    },
  };
}

export const bootLoader = createBootLoader();
