import type { Page } from "playwright-core";
import { until } from "./expect";
import type { Harness } from "./harness";
import { keepNotices } from "./keepNotices";
import { openRemotePresenter } from "./remotePresenter";

/** Its only page is the guest's, so that each ordered refusal meets them. */
const MEETING = "refusals";

const DRM_FAILED = "This protected stream could not be verified. Please try again in a moment.";

/** The service's response to the watch request, and the text that the viewer sees. */
const REFUSALS: [code: string, error: string, text: string][] = [
  [
    "guest_access_disabled",
    "",
    "This presentation is not available to guest viewers, please sign in to watch it.",
  ],
  [
    "forensic_guest_blocked",
    "",
    "This presentation is protected with forensic watermarking and requires signing in.",
  ],
  ["drm_check_failed", "", DRM_FAILED],
  ["forensic_unavailable", "Watermarks are not ready yet.", "Watermarks are not ready yet."],
];

/** A guest is told everything that can keep somebody from watching, and signs in without losing the place. */
export async function playRefusals(harness: Harness, guest: Page, presenterEmail: string): Promise<void> {
  const presenter = await openRemotePresenter(harness, presenterEmail, MEETING);
  await guest.goto(`/web/meeting/${MEETING}`);
  const welcome = guest.getByRole("dialog", { name: "You're in as a Guest" });
  await welcome.getByRole("button", { name: "OK" }).click();
  const nobodyPresents = guest.getByText("No active presentations");
  await nobodyPresents.waitFor();

  for (const [code, error, text] of REFUSALS) {
    await harness.control.refuseWatch(code, error);
    await presenter.start();
    await guest.getByText(text).waitFor();
    await harness.screenshot(guest, code);
    if (code === "drm_check_failed") {
      await guest.getByRole("button", { name: "Try again" }).click();
      await guest.getByText(text).waitFor({ state: "detached" });
    }
    await presenter.stop();
    await nobodyPresents.waitFor();
  }

  await harness.control.patchWatchAnswers({ drmConfig: { hardwareDrm: true } });
  await presenter.start();
  await guest.getByText("To view this protected presentation, please switch to Safari").waitFor();
  await harness.screenshot(guest, "hardware_drm_unsupported");
  const opened = guest.context().waitForEvent("page");
  await guest.getByRole("button", { name: "Learn more" }).click();
  const help = await opened;
  await help.getByRole("heading", { name: "Protected presentations" }).waitFor();
  await help.close();
  await harness.control.patchWatchAnswers({});
  await presenter.stop();
  await nobodyPresents.waitFor();

  await harness.control.refuseWatch("guest_access_disabled", "");
  await keepNotices(guest);
  await presenter.start();
  await guest.getByText("started presenting").waitFor();
  await guest.getByRole("button", { name: "Sign in to your account" }).click();
  await guest.getByRole("button", { name: "Continue with Google" }).waitFor();
  await until("the notices are gone", async () => (await guest.locator(".custom-toast").count()) === 0);
  await guest.getByRole("button", { name: "Continue with Google" }).click();
  await guest.getByRole("button", { name: "mara@example.com" }).click();
  await guest.waitForURL(`**/web/meeting/${MEETING}`);
  await guest.getByRole("button", { name: "Account" }).waitFor();
  await presenter.stop();
  presenter.leave();
}
