import { join } from "node:path";
import type { Page } from "playwright-core";
import { writeTestFilm } from "../local/media/testFilm";
import { chooseSetting } from "./support/chooseSetting";
import { assert, until } from "./support/expect";
import { openMeeting, openMeetingAsGuest, SMALL } from "./support/meetingPeople";
import { presentPanel } from "./support/presentPanel";
import { expectRestingFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { viewersOf } from "./support/viewersOf";
import { watchFilms } from "./support/watchFilms";

const PRESENTER = "mara@example.com";
/** Each client's film begins with a thousand of its own. */
const FILMS = { dailies: 1000, launch: 2000, pitch: 3000 };

/** Returns the function that tells whether the page has offered nothing to watch since, not even for a moment. */
async function watchEmptyStage(page: Page): Promise<() => Promise<boolean>> {
  await page.getByText("No active presentations").waitFor();
  const stage = await page.evaluateHandle(() => {
    const stage = { isEmpty: true };
    new MutationObserver(() => {
      stage.isEmpty &&= document.body.textContent.includes("No active presentations");
    }).observe(document.body, { subtree: true, childList: true });
    return stage;
  });
  return () => stage.evaluate(({ isEmpty }) => isEmpty);
}

export default scenario("next-client", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const pathOf = (meeting: string) => join(folder, `${meeting}.mp4`);
  await Promise.all(
    Object.entries(FILMS).map(([meeting, firstNumber]) =>
      writeTestFilm(pathOf(meeting), { seconds: 6, firstNumber }),
    ),
  );
  const tab = await openMeeting(harness, PRESENTER, "dailies");
  const clients = {
    dailies: await openMeetingAsGuest(harness, "Dora", "dailies", SMALL),
    launch: await openMeetingAsGuest(harness, "Liam", "launch", SMALL),
    pitch: await openMeetingAsGuest(harness, "Pia", "pitch", SMALL),
  };
  const filmsSeenIn = {
    dailies: await watchFilms(clients.dailies),
    launch: await watchFilms(clients.launch),
    pitch: await watchFilms(clients.pitch),
  };
  const isStored = (count: number) =>
    until("the film is stored", async () => {
      const files = await control.listLocalFiles(PRESENTER);
      return files.filter(({ isPrepared }) => isPrepared).length === count;
    });
  const firstPanel = presentPanel(tab);

  harness.step("a stored film is on air for the first client");
  await chooseSetting(tab, /^Buffer files/, "Buffer with S3");
  await firstPanel.open();
  await firstPanel.addFiles(pathOf("dailies"));
  await firstPanel.row("dailies.mp4").click();
  await isStored(1);
  await firstPanel.start();
  await expectRestingFrame({ client: clients.dailies }, FILMS.dailies);

  harness.step("without a Stop, the next client's meeting is opened in the same tab: nobody there sees it");
  const isLaunchEmpty = await watchEmptyStage(clients.launch);
  await tab.goto("/web/meeting/launch");
  await harness.untilSeatIsFree();
  await tab.getByText("No active presentations").waitFor();
  assert.ok(await isLaunchEmpty());
  await firstPanel.open();
  await firstPanel.addFiles(pathOf("launch"));
  await firstPanel.row("launch.mp4").click();
  await isStored(2);
  await firstPanel.start();
  await expectRestingFrame({ client: clients.launch }, FILMS.launch);

  harness.step(
    "a third one is opened in another tab: the presenter is asked before anybody there sees anything",
  );
  const isPitchEmpty = await watchEmptyStage(clients.pitch);
  const other = await tab.context().newPage();
  await other.goto("/web/meeting/pitch");
  await other.getByText("You still present in “launch”").waitFor();
  // A view that loads would keep the entry page's loader over the question.
  assert.equal(await other.locator("#root").getByText("Loading...").count(), 0);
  await harness.screenshot(other, "still-presenting");
  await other.keyboard.press("Escape");
  await other.getByRole("button", { name: "Stop presenting" }).click();
  await harness.untilSeatIsFree();
  assert.ok(await isPitchEmpty());
  const otherPanel = presentPanel(other);
  await otherPanel.open();
  await otherPanel.addFiles(pathOf("pitch"));
  await otherPanel.row("pitch.mp4").click();
  await isStored(3);

  harness.step("the second client's tab is still open: she declines, closes it, and starts again");
  await otherPanel.button("Start presenting").click();
  await other.getByText("“launch” is still open in another tab").waitFor();
  assert.doesNotMatch(await other.title(), /On air/);
  await other.getByRole("button", { name: "Cancel" }).click();
  await harness.untilSeatIsFree();
  await tab.goto("about:blank");
  await until("the meeting is closed", async () => (await viewersOf(other, "launch")) === 1);
  await otherPanel.start();
  await expectRestingFrame({ client: clients.pitch }, FILMS.pitch);
  assert.match(await other.title(), /On air/);
  for (const [meeting, film] of Object.entries(FILMS)) {
    const seen = await filmsSeenIn[meeting as keyof typeof FILMS]();
    assert.deepEqual(seen, [film], `what the people in “${meeting}” have seen`);
  }

  harness.step("she lets another meeting see it, too; the next film can't go to both by mistake");
  await tab.goto("/web/meeting/launch");
  await tab.getByRole("button", { name: "Show it here, too" }).click();
  await expectRestingFrame({ client: clients.launch }, FILMS.pitch);
  await firstPanel.open();
  await firstPanel.show("launch.mp4");
  await tab.getByText("You started this in another tab").waitFor();
  await harness.screenshot(tab, "other-tab");
  await firstPanel.stop();
  await harness.untilSeatIsFree();
  assert.deepEqual(await filmsSeenIn.pitch(), [FILMS.pitch]);
});
