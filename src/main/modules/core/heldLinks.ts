import { createLogger } from "./logging";

const log = createLogger("Main");

/**
 * Links can arrive before a window can be made: macOS delivers the one that starts the application
 * before it is ready. They wait here and are handled in order.
 */
export class HeldLinks {
  private waiting: string[] | undefined = [];

  constructor(private readonly handle: (url: string) => void) {}

  open(url: string): void {
    if (this.waiting) this.waiting.push(url);
    else this.tryToHandle(url);
  }

  release(): void {
    const links = this.waiting ?? [];
    this.waiting = undefined;
    for (const url of links) this.tryToHandle(url);
  }

  private tryToHandle(url: string): void {
    try {
      this.handle(url);
    } catch (error) {
      log.error("Error handling deep link:", error);
    }
  }
}
