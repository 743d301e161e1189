import type { BrowserContext, Page } from "playwright-core";
import { assert } from "./expect";
import type { Harness } from "./harness";
import { rememberPersonalWorkspace } from "./rememberPersonalWorkspace";

/** Gives a browser the session of a seeded person, without playing the sign-in page. */
export async function signIn(harness: Harness, person: BrowserContext, email: string): Promise<void> {
  const code = await harness.control.makeSignInCode(email);
  const answer = await person.request.post(`${harness.origin}/api/v1/auth/exchange?code=${code}`);
  assert.ok(answer.ok(), `${email} could not sign in: ${answer.status()}`);
  await rememberPersonalWorkspace(person);
  // A page that has seen them sign in doesn't take one node's refusal for the end of the session.
  if (harness.isRough) {
    const once = `had-session-${code}`;
    await person.addInitScript(
      ({ origin, once }) => {
        // Empty documents have no storage.
        if (window.origin !== origin || localStorage.getItem(once)) return;
        for (const key of [once, "tessavon-signed-in"]) localStorage.setItem(key, "true");
      },
      { origin: harness.origin, once },
    );
  }
}

export async function requestCode(page: Page, email: string): Promise<void> {
  await page.getByLabel("Email address").fill(email);
  await page.getByRole("button", { name: "Continue", exact: true }).click();
  // Keys that come before the focus are lost.
  await page.locator("[aria-label='Digit 1']:focus").waitFor();
}

/** Plays the sign-in page, up to the code's last digit. */
export async function signInWithCode(harness: Harness, page: Page, email: string): Promise<void> {
  await requestCode(page, email);
  await page.keyboard.type(await harness.control.readCode(email));
}
