/*
 * Times the way from starting to publish until a viewer has decoded a picture, for the desktop
 * program and for a bare publisher in the same room. `timeToFirstFrame` starts either one, polls
 * the gateway until somebody publishes, and only then joins as a viewer. Every round measures both
 * and ends with an empty room, and the fastest times make the ratio.
 */
import { publishBarely } from "../../local/engine/barePublisher";
import { watchRoom } from "../../local/engine/watchRoom";
import type { Gateway } from "../../local/gateway/startGateway";
import type { Bench } from "../support/bench";
import { until } from "../support/expect";
import { Harness } from "../support/harness";
import { openConsole } from "../support/openConsole";

const ROUNDS = 7;
const PIN = "1234";

/** Until a viewer in the room sees the first frame. */
async function timeToFirstFrame(gateway: Gateway, room: number, start: () => Promise<unknown>) {
  const startedAt = performance.now();
  // Not awaited yet, so the viewer can join while the start is still finishing. It is awaited
  // below, once the time is taken, and a failure surfaces there at the latest.
  const started = start();
  // A short interval, because the wait between two looks becomes part of the measured time.
  const everyMs = 5;
  await until(
    "somebody publishes",
    async () => (await gateway.listParticipants(room)).some(({ isPublishing }) => isPublishing),
    { everyMs },
  );
  const viewer = await watchRoom(gateway, room, PIN);
  await until("a decoded picture", () => viewer.pictures > 0, { everyMs });
  const time = performance.now() - startedAt;
  viewer.leave();
  await started;
  return time;
}

const bench: Bench = {
  async measure() {
    const harness = new Harness("publish-start");
    try {
      await harness.open();
      const { page } = await openConsole(harness, await (await harness.desktop()).page(), "iris@example.com");
      const gateway = await harness.service.gateway();
      const room = await gateway.createRoom({ pin: PIN });
      // Choosing the source happens once, ahead of the rounds, and is not part of the measured
      // start.
      await page.evaluate(() => window.desktopAPI?.streaming.selectScreenSource());

      const ours: number[] = [];
      const bare: number[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        const payload = {
          "streaming.roomId": String(room),
          "streaming.janusUrl": gateway.wsUrl,
          "streaming.pin": PIN,
          iceServer: [],
        };
        ours.push(
          await timeToFirstFrame(gateway, room, () =>
            page.evaluate((input) => window.desktopAPI?.streaming.startJanusPublishing(input), payload),
          ),
        );
        await page.evaluate(() => window.desktopAPI?.streaming.stopJanusPublishing());

        // `startBarely` replaces this when its publisher is up. `timeToFirstFrame` awaits the
        // start before it returns, so the call to `end` below reaches the real one.
        let end = () => {};
        const startBarely = async () => {
          end = await publishBarely(gateway, room, PIN);
        };
        bare.push(await timeToFirstFrame(gateway, room, startBarely));
        end();
        // The next round takes anybody who publishes for its own publisher, so one that lingers
        // would end that wait too early.
        await until("the room is empty", async () => (await gateway.listParticipants(room)).length === 0);
      }
      // Whatever else runs on the machine only adds time, and more to a window than to a bare connection.
      const [app, plain] = [Math.min(...ours), Math.min(...bare)];
      return [
        {
          what: "start to first picture at a viewer, against a bare publisher",
          value: app / plain,
          unit: "times",
          atMost: 1.3,
          from: `fastest of ${ROUNDS}: ${app.toFixed(0)} ms, ${plain.toFixed(0)} ms`,
        },
      ];
    } finally {
      await harness.close();
    }
  },
};

export default bench;
