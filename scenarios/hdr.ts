import Color from "colorjs.io";
import type { Page } from "playwright-core";
import { runFfmpeg, words } from "../local/media/runFfmpeg";
import { CHART_PATCHES, chartInput, LIVE_SIZE } from "../local/service/presenters/livePictures";
import { assert, until } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { scenario } from "./support/scenario";
import { ANDROID, drawLine, isMagenta, pickUpPen, pictureBox, shootStage } from "./support/stagePixels";

const MEETING = "grade";
const VIEWER = "noel@example.com";
const viewport = { width: 800, height: 560 };

/** In 8-bit levels. The stream is 8-bit 4:2:0, and the conversion magnifies its rounding, most of all in PQ. */
const TOLERANCE = { grey: 8, hlg: 10, pq: 25 };

/** BT.2390's knee for a display of 400 nits, as libplacebo computes it: PQ signal in and out, by source peak. */
const KNEE: Record<number, Record<number, number>> = {
  600: { 0.5: 0.5, 0.58: 0.58, 0.65: 0.6449, 0.75: 0.6526, 0.9: 0.6526 },
  10000: { 0.5: 0.4992, 0.58: 0.5616, 0.65: 0.6, 0.75: 0.6334, 0.9: 0.6514 },
};

/** Per patch; undefined for one that has no reference. */
type Expected = (number[] | undefined)[];

export default scenario("hdr", async (harness) => {
  const { control } = harness;
  const phone = await openMeeting(harness, VIEWER, MEETING, { viewport, userAgent: ANDROID });
  const serviceHears = (toneMap: string, callerId = "user_noel") =>
    until(`the service hears "${toneMap}"`, async () =>
      (await control.listEvents("viewer-stream-state")).some(
        (event) =>
          event.callerId === callerId && JSON.stringify(event.data).includes(`"toneMap":"${toneMap}"`),
      ),
    );
  const hlg = CHART_PATCHES.map(hlgReference);

  harness.step("HLG on Android");
  const roomId = await control.presentLive(MEETING, "hlg");
  await expectChart(phone, hlg, TOLERANCE.hlg);
  await serviceHears("webgl");

  harness.step("a text watermark and a line keep their size and place on the converted picture");
  const text = "Property of Northlight";
  await control.sendEvent(VIEWER, "watermark-updated", {
    roomId,
    text,
    positionX: 0.1,
    positionY: 0.3,
    size: "medium",
  });
  const textBox = await phone.locator("[data-wm-text]").boundingBox();
  const [left, top] = pictureBox(phone).pixelOf([0.1, 0.3]);
  assert.deepEqual(
    [textBox?.x, textBox?.y, textBox?.height].map((value) => Math.round(value ?? 0)),
    [left, top, 40],
  );
  await pickUpPen(phone);
  await drawLine(phone, [0.2, 0.45], [0.6, 0.5]);
  await until("the line lies where it was drawn", async () => {
    const { left = 0, bottom = 0 } = (await shootStage(phone)).boundsOf(isMagenta, [0.4, 0.55]) ?? {};
    return Math.abs(left - 0.2) < 0.01 && Math.abs(bottom - 0.5) < 0.01;
  });
  await harness.screenshot(phone, "hlg");
  await phone.getByRole("button", { name: "Stop drawing" }).click();

  harness.step("without WebGL2, and on a desktop, the picture shows unconverted");
  const unconverted = CHART_PATCHES.map((signal) => signal.map((value) => value * 255));
  const other = await openMeeting(harness, "mara@example.com", MEETING, { viewport, userAgent: ANDROID });
  await other.addInitScript(refuseWebGL2);
  await other.reload();
  await expectChart(other, unconverted, TOLERANCE.hlg);
  await serviceHears("unmapped", "user_mara");
  await other.close();
  const desktop = await openMeeting(harness, "iris@example.com", MEETING, { viewport });
  await expectChart(desktop, unconverted, TOLERANCE.hlg);
  await serviceHears("compositor", "user_iris");
  await desktop.close();

  harness.step("PQ with a peak of 600 nits: no patch above it turns black");
  await control.stopLive("hlg");
  await control.presentLive(MEETING, "pq", { peakNits: 600 });
  const belowKnee = await pqWithoutKnee();
  const peak600 = CHART_PATCHES.map((signal, index) =>
    Math.max(...signal) <= 0.58 ? belowKnee[index] : kneed(signal, 600),
  );
  await expectChart(phone, peak600, TOLERANCE.pq);

  harness.step("PQ with a peak of 10000 nits, where the knee darkens a grey");
  await control.presentLive(MEETING, "pq", { peakNits: 10_000 });
  await expectChart(
    phone,
    CHART_PATCHES.map((signal) => kneed(signal, 10_000)),
    TOLERANCE.pq,
  );

  harness.step("HLG under the forensic mark");
  await control.stopLive("pq");
  await control.presentLive(MEETING, "hlg", { forensicWatermarkEnabled: true });
  await expectChart(phone, hlg, TOLERANCE.hlg);
  assert.equal(await phone.getByTestId("tone-mapped-video").count(), 0, "the marking worker converts");
  await harness.screenshot(phone, "marked");
});

/** Waits, because a stream's first frames are coarse. */
async function expectChart(page: Page, expected: Expected, colourTolerance: number): Promise<void> {
  let misses: string[] = [];
  const matches = async () => {
    const { colourAt } = await shootStage(page);
    misses = CHART_PATCHES.flatMap((signal, index) => {
      const shown = colourAt([(index + 0.5) / CHART_PATCHES.length, 0.6]);
      const tolerance = new Set(signal).size === 1 ? TOLERANCE.grey : colourTolerance;
      const isOff = expected[index]?.some(
        (value, channel) => Math.abs(value - (shown[channel] ?? 0)) > tolerance,
      );
      return isOff ? [`${signal} shows as ${shown}, not ${expected[index]}`] : [];
    });
    return misses.length === 0;
  };
  await until("the chart's colours", matches, { everyMs: 500 }).catch((cause: unknown) => {
    throw new Error(misses.join("\n"), { cause });
  });
}

const toBytes = (colour: Color) =>
  colour.to("srgb").coords.map((value) => Math.round(255 * Math.min(1, Math.max(0, value ?? 0))));

/** The library puts diffuse white at 1; here the peak is, and BT.2100's system gamma for 400 nits comes on top. */
function hlgReference(signal: [number, number, number]): number[] {
  const peak = new Color("rec2100hlg", [1, 1, 1]).luminance;
  const [x = 0, y = 0, z = 0] = new Color("rec2100hlg", signal)
    .to("xyz-d65")
    .coords.map((value) => (value ?? 0) / peak);
  const gain = y ** (0.2 + 0.42 * Math.log10(0.4));
  return toBytes(new Color("xyz-d65", [x * gain, y * gain, z * gain]));
}

function kneed(signal: number[], peakNits: number): number[] | undefined {
  const grey = new Set(signal).size === 1 ? KNEE[peakNits]?.[signal[0] ?? 0] : undefined;
  return grey === undefined ? undefined : toBytes(new Color("rec2100pq", [grey, grey, grey]));
}

async function pqWithoutKnee(): Promise<number[][]> {
  const { args, bytes, tags } = chartInput("pq");
  const toSrgb = "zscale=t=linear:npl=203:agamma=0,zscale=p=709,zscale=t=iec61966-2-1:agamma=0,format=gbrp";
  const output = words(`-vf ${tags},${toSrgb} -f rawvideo -pix_fmt rgb24 -`);
  const pixels = await runFfmpeg([...args, ...output], { input: [bytes] });
  return CHART_PATCHES.map((_signal, index) => {
    const at = 3 * Math.floor(((index + 0.5) * LIVE_SIZE.width) / CHART_PATCHES.length);
    return [...pixels.subarray(at, at + 3)];
  });
}

/** Runs in the page. */
function refuseWebGL2(): void {
  HTMLCanvasElement.prototype.getContext = new Proxy(HTMLCanvasElement.prototype.getContext, {
    apply: (getContext, canvas, values) =>
      values[0] === "webgl2" ? null : Reflect.apply(getContext, canvas, values),
  });
}
