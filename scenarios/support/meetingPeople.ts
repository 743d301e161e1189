import type { Page } from "playwright-core";
import { connectScriptedPresenter, joinMeeting } from "../../local/service/presenters/scriptedPresenter";
import type { Harness, PersonOptions } from "./harness";
import { signIn } from "./signIn";

/** Without a graphics card, the size of a window decides how long its frames take. */
export const SMALL = { viewport: { width: 640, height: 400 } };
/** For what is measured beside a bare page, which has this size by itself. */
export const LARGE = { viewport: { width: 1280, height: 800 } };
/** Still has room for the panels. */
const USUAL = { viewport: { width: 800, height: 500 } };

/** The meeting's page of somebody with an account. */
export async function openMeeting(
  harness: Harness,
  email: string,
  meetingId: string,
  options?: PersonOptions,
): Promise<Page> {
  const person = await harness.person({ ...USUAL, ...options });
  await signIn(harness, person, email);
  const page = await person.newPage();
  await page.goto(`/web/meeting/${meetingId}`);
  await page.getByRole("button", { name: "Account" }).waitFor();
  return page;
}

/** Somebody with an account is in the meeting, without the cost of a page. */
export async function attendMeeting(harness: Harness, email: string, meetingId: string) {
  const code = await harness.control.makeSignInCode(email);
  const attendee = await connectScriptedPresenter({ origin: harness.origin, meetingId, code });
  harness.atEnd(() => attendee.leave());
  return attendee;
}

export async function openMeetingAsGuest(
  harness: Harness,
  name: string,
  meetingId: string,
  options?: PersonOptions,
): Promise<Page> {
  const person = await harness.person(options);
  const page = await person.newPage();
  await joinMeetingAsGuest(page, name, meetingId);
  return page;
}

export async function joinMeetingAsGuest(page: Page, name: string, meetingId: string): Promise<void> {
  await page.goto(`/web/meeting/${meetingId}`);
  const asGuest = page.getByRole("button", { name: "Continue as a guest" });
  // Phones are taken to the form at once.
  await asGuest.or(page.getByLabel("Name")).waitFor();
  if (await asGuest.isVisible()) await asGuest.click();
  await page.getByLabel("Name").fill(name);
  await page.getByLabel("Email").fill(`${name.toLowerCase()}@example.com`);
  await page.getByRole("button", { name: "Join as guest" }).click();
  await page.getByRole("dialog", { name: "You're in as a Guest" }).waitFor();
}

/** Guests without a browser, who all come at once. */
export async function fillMeeting(
  harness: Harness,
  meetingId: string,
  names: readonly string[],
): Promise<void> {
  const tokens = await Promise.all(
    names.map(async (name, index) => {
      const answer = await fetch(`${harness.origin}/api/v1/auth/guest`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify({ guestId: `guest_${meetingId}_${index}`, name }),
      });
      return ((await answer.json()) as { token: string }).token;
    }),
  );
  await Promise.all(
    tokens.map(async (token) => {
      const socket = await joinMeeting(harness.origin, meetingId, token);
      harness.atEnd(() => socket.disconnect());
    }),
  );
}
