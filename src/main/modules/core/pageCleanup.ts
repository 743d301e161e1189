import { createLogger } from "./logging";

const log = createLogger("PageCleanup");

/** How long a page may take to release its seat and close its connection before the process ends anyway. */
const CLEANUP_LIMIT_MS = 5000;

interface PageCleanupOptions {
  /** Sends the page the closing notice; returns false when there is no page to send it to. */
  sendClosingNotice(): boolean;
  /** Calls back on each clean-up answer of the page; returns the function that stops listening. */
  onAnswer(listener: () => void): () => void;
}

/** Gives the page one bounded chance to leave in good order before the process ends. */
export class PageCleanup {
  private hasCleanupHandler = false;

  constructor(private readonly options: PageCleanupOptions) {}

  /** The page said that it runs a clean-up, or that it no longer does. */
  expectAnswer(expected: boolean): void {
    this.hasCleanupHandler = expected;
  }

  /** Ends with the page's response, at the limit, or at once when no answer can come. */
  run(): Promise<void> {
    return new Promise((resolve) => {
      const done = (): void => {
        clearTimeout(limit);
        stopListening();
        resolve();
      };
      const limit = setTimeout(() => {
        log.warn("The page did not finish its clean-up in time");
        done();
      }, CLEANUP_LIMIT_MS);
      const stopListening = this.options.onAnswer(done);
      if (!this.hasCleanupHandler || !this.options.sendClosingNotice()) done();
    });
  }
}
