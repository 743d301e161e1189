import type { Page } from "playwright-core";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { scenario } from "./support/scenario";

const MAX_REPORT_BYTES = 16_384;
const SIGN_IN_CODE = "c0de-in-address";
const SECRETS = [
  SIGN_IN_CODE,
  "ann.lee@example.com",
  "SecretProject",
  "hunter2 and more",
  "t0k3n-in-text",
  "n3st3d-t0k3n",
];

/** What a desktop process writes into its log while it connects. */
const LOG_LINES = Array.from({ length: 200 }, (_, index) =>
  [
    `10:14:${index % 60} [janus] attempt ${index} of ann.lee@example.com`,
    "source /Users/ann/SecretProject/cut.mov",
    '{"password":"hunter2 and more"}',
    "GET /janus?token=t0k3n-in-text",
    String.raw`body "{\"token\":\"n3st3d-t0k3n\"}"`,
  ].join(" "),
);

type Report = { kind: string; event: { stage: string; reason: string; logTail?: string } };

export default scenario("failed-connection", async (harness) => {
  const gateway = await harness.service.gateway();
  const room = await gateway.createRoom({});
  const token = gateway.signToken();
  const person = await harness.person();
  const page = await person.newPage();
  await page.goto(`/scenarios/failed-connection/index.html?code=${SIGN_IN_CODE}`);

  const publish = async (withoutMedia: boolean) => {
    await harness.control.forgetTelemetry();
    const options = { serverUrl: gateway.wsUrl, room, token, withoutMedia, logLines: LOG_LINES };
    await page.evaluate((given) => window.publishPicture(given), options);
  };

  harness.step("connect: it is counted, and nothing is reported");
  await publish(false);
  await until("the connection is counted", async () => (await connections(harness)) === 1);
  await pause(3_000);
  assert.equal(await connections(harness), 1);
  assert.deepEqual(await harness.control.listTelemetry("webrtc-report"), []);

  harness.step("cut off the media");
  await publish(true);
  await expectReport(harness, "ice_checking", token);

  harness.step("cut the socket between offer and answer");
  await cutAtOffer(page, gateway.wsUrl);
  await page.reload();
  await publish(false);
  await expectReport(harness, "signaling", token);
});

async function cutAtOffer(page: Page, url: string): Promise<void> {
  await page.routeWebSocket(url, (socket) => {
    const gateway = socket.connectToServer();
    socket.onMessage((message) => {
      if (String(message).includes('"jsep"')) void Promise.all([socket.close(), gateway.close()]);
      else gateway.send(message);
    });
  });
}

async function connections(harness: Harness): Promise<number> {
  const copies = await harness.control.listTelemetry("tracked");
  return copies.filter(({ data }) => (data as { eventName: string }).eventName === "webrtcConnected").length;
}

async function expectReport(harness: Harness, failedAt: string, token: string): Promise<void> {
  const reports = () => harness.control.listTelemetry("webrtc-report");
  await until("a report", async () => (await reports()).length > 0);
  await pause(3_000);
  const [record, ...others] = await reports();
  assert.equal(others.length, 0, "one failure is one report");
  const report = record?.data as Report;
  console.log(`           ${report.kind}: ${report.event.stage}, ${report.event.reason}`);
  assert.deepEqual([report.kind, report.event.stage], ["publish_failed", failedAt]);
  assert.equal(await connections(harness), 0);

  const text = JSON.stringify(report);
  const bytes = Buffer.byteLength(text);
  assert.ok(bytes <= MAX_REPORT_BYTES, `${bytes} bytes`);
  assert.match(report.event.logTail ?? "", /attempt 199/);
  const everything = text + JSON.stringify(await harness.control.listTelemetry());
  for (const secret of [...SECRETS, token]) {
    assert.ok(!everything.includes(secret), `"${secret}" left the device`);
  }
}
