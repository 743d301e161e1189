/*
 * Measures how long pages keep a user waiting when there are very many people or files. A meeting
 * first fills up to sixty people who all get a permission, while an observer in the page collects
 * its long tasks. Then a workspace of 3,000 members, an invitation of 300 people and a cloud
 * folder of 20,000 files are used on pages of their own. Each of these measurements is started
 * just before the user's action and ended once its result is visible. The figures are returned
 * together at the end.
 */
import type { Bench } from "../support/bench";
import { Harness } from "../support/harness";
import { fillFolders, fillWorkspace, measureResponses } from "../support/largeCompany";
import { fillMeeting, LARGE, openMeeting } from "../support/meetingPeople";
import { openPortal } from "../support/portalUser";
import { presentPanel } from "../support/presentPanel";

const MEETING = "town-hall";

/** The longest time from a key or a click to the next picture, by what the user does. */
async function measureLargeCompany(harness: Harness): Promise<[what: string, ms: number][]> {
  const noel = await openPortal(harness, "noel@example.com");
  const { page } = noel;
  await fillWorkspace(page, 3000);
  await noel.openTab("Members");
  await noel.sees("All members (3000)");
  // measureResponses starts the measurement and gives back a function that ends it and returns the
  // result. It starts after the full list is shown, so that drawing the 3,000 members the first
  // time doesn't count.
  const whileSearching = await measureResponses(page);
  // Types the 14 characters one by one, 100 ms apart, so that the list has to respond to each key
  // and not to one finished text.
  await page.getByPlaceholder("Search").pressSequentially("colleague 2990", { delay: 100 });
  await noel.row("Colleague 2990").waitFor();
  const membersMs = await whileSearching();

  await noel.click("Invite members");
  const addresses = Array.from({ length: 300 }, (_, index) => `new-${index}@northlight.example`);
  // Pastes new-0 to new-299 in one go through a paste event built by hand, which leaves the real
  // clipboard alone. It bubbles, so a handler further up in the page receives it too. The
  // measurement starts only after it.
  await page.getByLabel("Email address").evaluate((field, text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text", text);
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  }, addresses.join(", "));
  const whileInviting = await measureResponses(page);
  await noel.click("Submit");
  await noel.sees("300 people invited.");
  const invitationsMs = await whileInviting();

  const presenter = await openMeeting(harness, "mara@example.com", "dailies", LARGE);
  await fillFolders(presenter, 20_000);
  const present = presentPanel(presenter);
  await present.open();
  await present.press(/App integrations/);
  // The wait for the popup is set up before the press; the other way round, a window that opens at
  // once could be missed.
  const [consent] = await Promise.all([presenter.waitForEvent("popup"), present.press(/^Box/)]);
  await consent.getByRole("button", { name: "Allow" }).click();
  for (const name of ["Northlight Pictures", "Features", "The Long Tide"]) await present.press(name);
  await present.button("Prepare Film 0.mp4").waitFor();
  const whileBrowsing = await measureResponses(presenter);
  await present.press("Search");
  await presenter.getByPlaceholder(/Search/).pressSequentially("film 19999", { delay: 100 });
  await present.button("Prepare Film 19999.mp4").waitFor({ timeout: 120_000 });
  // Emptying the search brings back the whole folder, and the measurement is still running, so
  // this redrawing counts as well.
  await presenter.getByPlaceholder(/Search/).fill("");
  await present.button("Prepare Film 0.mp4").waitFor();
  return [
    ["slowest response to a key in the search of 3,000 members", membersMs],
    ["slowest response to a click while 300 people are invited", invitationsMs],
    ["slowest response to a key or click in a cloud folder with 20,000 files", await whileBrowsing()],
  ];
}

const bench: Bench = {
  async measure() {
    const harness = new Harness("crowd");
    try {
      await harness.open();
      const page = await openMeeting(harness, "noel@example.com", MEETING, LARGE);
      const button = (name: string | RegExp) => page.getByRole("button", { name });
      await page.mouse.move(100, 100, { steps: 2 });
      await button(/View participants/).click();
      // The handle refers to the array inside the page, to which the observer keeps adding, so
      // jsonValue later sees what has come in since. Browsers report a task as long from 50 ms on;
      // if there was none, the figure is 0.
      const tasksMs = await page.evaluateHandle(() => {
        const durations: number[] = [];
        new PerformanceObserver((list) =>
          durations.push(...list.getEntries().map(({ duration }) => duration)),
        ).observe({ type: "longtask" });
        return durations;
      });

      // The 59 guests and the person who already has the meeting open make the 60 viewers that the
      // next line waits for.
      await fillMeeting(
        harness,
        MEETING,
        Array.from({ length: 59 }, (_, index) => `Guest ${index + 1}`),
      );
      await page.getByText("Viewers (60)").waitFor();
      await button("Manage permissions").click();
      await button(/^Draw/).click();
      await page.getByRole("menuitemradio", { name: /Everyone/ }).click();
      await button("Save").click();
      await page.getByRole("img", { name: "Can draw" }).first().waitFor();

      const slowestResponses = await measureLargeCompany(harness);
      return [
        ...slowestResponses.map(([what, value]) => ({ what, value, unit: "ms", atMost: 100 })),
        {
          what: "longest task of the page while sixty people join and get a permission",
          value: Math.max(0, ...(await tasksMs.jsonValue())),
          unit: "ms",
          atMost: 500,
        },
      ];
    } finally {
      await harness.close();
    }
  },
};

export default bench;
