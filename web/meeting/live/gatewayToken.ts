/** The token that goes with every message to the gateway. Callers at the same time share one request. */
export class GatewayToken {
  private token = "";
  private pending: Promise<string> | null = null;

  constructor(private readonly fetchToken: () => Promise<string>) {}

  async get(): Promise<string> {
    return this.token || this.renew();
  }

  renew(): Promise<string> {
    this.pending ??= this.fetchToken()
      .then((token) => {
        this.token = token;
        return token;
      })
      .finally(() => {
        this.pending = null;
      });
    return this.pending;
  }

  /** The next to ask gets a new one. */
  drop(): void {
    this.token = "";
  }
}
