/** So many in a row without a sign of life, and the connection is dead. */
const UNANSWERED_LIMIT = 2;

interface KeepAliveOptions {
  intervalMs: number;
  /** Resolves once the message has left; until then it can't be answered. */
  send(): Promise<void>;
  onDead(): void;
}

/**
 * Keeps a session alive, and notices a connection that has died in silence: a network that is gone closes no
 * socket. It counts messages without a response, not time, because a timer also runs late after sleep, or when the
 * process was busy.
 */
export class KeepAlive {
  private readonly timer: NodeJS.Timeout;
  private unanswered = 0;
  private isSending = false;

  constructor(private readonly options: KeepAliveOptions) {
    this.timer = setInterval(() => void this.tick(), options.intervalMs);
  }

  /** Any message counts. */
  heard(): void {
    this.unanswered = 0;
  }

  stop(): void {
    clearInterval(this.timer);
  }

  private async tick(): Promise<void> {
    if (this.isSending) return;
    if (this.unanswered >= UNANSWERED_LIMIT) {
      this.stop();
      this.options.onDead();
      return;
    }
    this.isSending = true;
    try {
      await this.options.send();
      this.unanswered += 1;
    } finally {
      this.isSending = false;
    }
  }
}
