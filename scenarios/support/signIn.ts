import type { BrowserContext } from "playwright-core";
import { assert } from "./expect";
import type { Stage } from "./stage";

/** Gives a browser the session of a seeded person, without playing the sign-in page. */
export async function signIn(stage: Stage, person: BrowserContext, email: string): Promise<void> {
  const code = await stage.control.makeSignInCode(email);
  const answer = await person.request.post(`${stage.origin}/api/v1/auth/exchange?code=${code}`);
  assert.ok(answer.ok(), `${email} could not sign in: ${answer.status()}`);
}
