const SAFETY_MS = 20_000;

/**
 * Keeps the loader of the entry page up while anybody holds it and removes it two frames after the
 * last release, so that no blank frame lies between it and the first view. The entry module owns the first hold.
 */
function createBootLoader() {
  const element = typeof document === "undefined" ? null : document.getElementById("boot-loader");
  let holds = 1;
  let done = element === null;
  let frame = 0;
  const safety = done ? undefined : setTimeout(remove, SAFETY_MS);

  function remove() {
    if (done) return;
    done = true;
    clearTimeout(safety);
    cancelAnimationFrame(frame);
    element?.remove();
  }

  return {
    hold() {
      if (done) return;
      holds += 1;
      cancelAnimationFrame(frame);
    },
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
