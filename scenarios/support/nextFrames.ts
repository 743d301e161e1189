import type { Page } from "playwright-core";

/** Resolves once the page has painted what is on its way. On a busy machine, the next frames come late. */
export const nextFrames = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<void>((done) => {
        let left = 4;
        const next = () => void (left-- > 0 ? requestAnimationFrame(next) : setTimeout(done));
        next();
      }),
  );
