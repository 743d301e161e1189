/** A request that is refused: becomes the response's status and error body. */
export class Refusal extends Error {
  override name = "Refusal";

  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    readonly extra: Record<string, unknown> = {},
  ) {
    super(message);
  }
}

export const notSignedIn = () => new Refusal(401, "unauthorized", "Sign in to continue.");
export const forbidden = (message = "You don't have the right to do this.") =>
  new Refusal(403, "forbidden", message);
export const notFound = (message = "Not found.") => new Refusal(404, "not_found", message);
