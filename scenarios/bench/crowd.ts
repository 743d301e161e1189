import type { Bench } from "../support/bench";
import { Harness } from "../support/harness";
import { fillMeeting, openMeeting } from "../support/meetingPeople";

const MEETING = "town-hall";

const bench: Bench = {
  async measure() {
    const harness = new Harness("crowd");
    try {
      await harness.open();
      const page = await openMeeting(harness, "noel@example.com", MEETING);
      const button = (name: string | RegExp) => page.getByRole("button", { name });
      await page.mouse.move(100, 100, { steps: 2 });
      await button(/View participants/).click();
      const tasksMs = await page.evaluateHandle(() => {
        const durations: number[] = [];
        new PerformanceObserver((list) =>
          durations.push(...list.getEntries().map(({ duration }) => duration)),
        ).observe({ type: "longtask" });
        return durations;
      });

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

      return [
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
