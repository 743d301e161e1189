import type { BrowserContext, Page } from "playwright-core";
import { connectScriptedPresenter } from "../../local/service/presenters/scriptedPresenter";
import type { PublisherSeat, PublisherSeatLock } from "../../web/api/meetingApi";
import type { BareShare } from "../pages/bare-share/main";
import type { Harness, PersonOptions } from "./harness";

declare global {
  interface Window {
    bareShare: BareShare;
    /** Milliseconds, as far as 20 bits hold them, on the video's current frame. */
    readSharedClock(): number;
    audioOutput?: AnalyserNode;
    heardVideo?: HTMLVideoElement;
  }
}

export const whipPath = ({ server, stream_id, whip_token = "" }: PublisherSeat) => {
  const [region, address] = new URL(server.wsUrl ?? "").pathname.split("/").slice(-2);
  return `/mediamtx/${region}/${address}/whip/${stream_id}/whip?whip_token=${encodeURIComponent(whip_token)}`;
};

/** A presenter who shares a clock through the buffer, with a bare page in place of the product's. */
export async function openBareSharer(
  harness: Harness,
  email: string,
  meetingId: string,
  options?: PersonOptions,
) {
  const code = await harness.control.makeSignInCode(email);
  const presenter = await connectScriptedPresenter({ origin: harness.origin, meetingId, code });
  harness.atEnd(presenter.leave);
  const page = await (await harness.person(options)).newPage();
  await page.goto("/scenarios/bare-share/");
  return {
    page,
    presenter,
    async share(wish: Partial<PublisherSeatLock> = {}, options: Parameters<BareShare["share"]>[1] = {}) {
      let seat: PublisherSeat | undefined;
      const roomId = await presenter.start({ streamType: "buffered-screenshare", ...wish }, async (taken) => {
        seat = taken;
        await page.evaluate(([url, options]) => window.bareShare.share(url, options), [
          whipPath(taken),
          options,
        ] as const);
      });
      return { roomId, seat: seat as PublisherSeat };
    },
    async stop() {
      await page.evaluate(() => window.bareShare.stop());
      await presenter.stop();
    },
  };
}

/** A page with plain hls.js, for somebody who is in the meeting. */
export async function openBareWatcher(context: BrowserContext, meetingId: string) {
  const page = await context.newPage();
  return {
    page,
    reset: () => page.goto("/scenarios/bare-share/"),
    watch: (streamId: string) =>
      page.evaluate(
        async ([roomId, meetingId]) => {
          const [region, serverIp] = ["us-east-1", "127.0.0.1"];
          await fetch("/api/v1/dam/playback-cookie", {
            method: "POST",
            headers: { "content-type": "application/json" },
            body: JSON.stringify({ roomId, region, serverIp, meetingId }),
          });
          window.bareShare.watch(`/mediamtx/${region}/${serverIp}/hls/${roomId}/index.m3u8`);
        },
        [streamId, meetingId] as const,
      ),
  };
}

/** A tab to be captured: it shows the clock and plays its beeps. */
export async function openClockTab(context: BrowserContext, title: string): Promise<void> {
  const page = await context.newPage();
  await page.goto("/scenarios/bare-share/");
  await page.evaluate((title) => window.bareShare.showClock(title), title);
}

/** Milliseconds between a frame's clock and its display, for so many frames. Protected video can't be read. */
export function readFrameAges(page: Page, count: number): Promise<number[]> {
  return page.evaluate(async (count) => {
    const ages: number[] = [];
    const end = performance.now() + 30_000;
    while (ages.length < count && performance.now() < end) {
      const shownAt = await new Promise<number | undefined>((resolve) => {
        const video = document.querySelector("video");
        video?.requestVideoFrameCallback((_now, { expectedDisplayTime }) => resolve(expectedDisplayTime));
        setTimeout(resolve, 1000);
      });
      if (shownAt !== undefined) {
        ages.push((performance.timeOrigin + shownAt - window.readSharedClock()) % 2 ** 20);
      }
    }
    if (ages.length < count) throw new Error(`Only ${ages.length} of ${count} frames were shown`);
    return ages;
  }, count);
}

/**
 * How many milliseconds after its frame each beep is heard, for so many beeps; negative when before. Listens to
 * what the page plays through Web Audio, else to its video element, which must not be muted.
 */
export function readBeepDelays(page: Page, count: number): Promise<number[]> {
  return page.evaluate(async (count) => {
    const video = document.querySelector("video") as HTMLVideoElement;
    if (!window.audioOutput || (window.heardVideo && window.heardVideo !== video)) {
      window.heardVideo = video;
      const context = new AudioContext();
      // The reader's hook hears what goes to the speakers.
      context.createMediaElementSource(video).connect(context.destination);
    }
    const meter = window.audioOutput as AnalyserNode;
    const wave = new Float32Array(meter.fftSize);
    const delays: number[] = [];
    const end = performance.now() + 30_000;
    let lastHeardAt = performance.now();
    while (delays.length < count && performance.now() < end) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      meter.getFloatTimeDomainData(wave);
      const start = wave.findIndex((sample) => sample > 0.02);
      if (start < 0) continue;
      const agoMs = ((wave.length - start) / meter.context.sampleRate) * 1000;
      const heardAt = performance.now() - agoMs;
      // A beep belongs to a full second of the clock.
      if (heardAt - lastHeardAt > 400) delays.push(((window.readSharedClock() - agoMs + 1500) % 1000) - 500);
      lastHeardAt = heardAt;
    }
    if (delays.length < count) throw new Error(`Only ${delays.length} of ${count} beeps were heard`);
    return delays;
  }, count);
}

/** Runs in every page of a person who reads a shared clock. */
export function installClockReader(): void {
  window.readSharedClock = () => {
    const context = new OffscreenCanvas(20, 10).getContext("2d", { willReadFrequently: true });
    const video = document.querySelector("video");
    if (!context || !video) return 0;
    context.imageSmoothingEnabled = false;
    context.drawImage(video, 0, 0, 20, 10);
    const { data } = context.getImageData(0, 2, 20, 1);
    let clock = 0;
    for (let bit = 0; bit < 20; bit++) clock += (data[bit * 4] ?? 0) > 128 ? 2 ** bit : 0;
    return clock;
  };
  const { connect } = AudioNode.prototype;
  // Whatever goes to the speakers goes to a meter too.
  AudioNode.prototype.connect = function (
    this: AudioNode,
    target: AudioNode & AudioParam,
    ...rest: number[]
  ) {
    if (target instanceof AudioDestinationNode) {
      // The most that a meter keeps: a busy page may look only twice a second.
      window.audioOutput = new AnalyserNode(this.context, { fftSize: 32_768 });
      (connect as (node: AudioNode) => AudioNode).call(this, window.audioOutput);
    }
    return connect.call(this, target, ...rest);
  } as typeof connect;
}
