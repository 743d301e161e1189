import type { Page } from "playwright-core";
import { connectScriptedPresenter } from "../../local/service/presenters/scriptedPresenter";
import type { PublisherSeat, PublisherSeatLock } from "../../web/api/types";
import type { BareShare } from "../pages/bare-share/main";
import type { Harness } from "./harness";

declare global {
  interface Window {
    bareShare: BareShare;
  }
}

export const whipPath = ({ server, stream_id, whip_token = "" }: PublisherSeat) => {
  const [region, address] = new URL(server.wsUrl ?? "").pathname.split("/").slice(-2);
  return `/mediamtx/${region}/${address}/whip/${stream_id}/whip?whip_token=${encodeURIComponent(whip_token)}`;
};

/** A presenter who shares a clock through the buffer, with a bare page in place of the product's. */
export async function openBareSharer(harness: Harness, email: string, meetingId: string) {
  const code = await harness.control.makeSignInCode(email);
  const presenter = await connectScriptedPresenter({ origin: harness.origin, meetingId, code });
  harness.atEnd(presenter.leave);
  const page = await (await harness.person()).newPage();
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

/** Milliseconds between a frame's clock and its display, for so many frames. Protected video can't be read. */
export function readFrameAges(page: Page, count: number): Promise<number[]> {
  return page.evaluate(async (count) => {
    const context = new OffscreenCanvas(20, 10).getContext("2d", { willReadFrequently: true });
    if (!context) throw new Error("No canvas");
    context.imageSmoothingEnabled = false;
    const ages: number[] = [];
    const end = performance.now() + 30_000;
    while (ages.length < count && performance.now() < end) {
      const video = document.querySelector("video");
      const shownAt = await new Promise<number | undefined>((resolve) => {
        video?.requestVideoFrameCallback((_now, { expectedDisplayTime }) => resolve(expectedDisplayTime));
        setTimeout(resolve, 1000);
      });
      if (!video || shownAt === undefined) continue;
      context.drawImage(video, 0, 0, 20, 10);
      const { data } = context.getImageData(0, 2, 20, 1);
      let clock = 0;
      for (let bit = 0; bit < 20; bit++) clock += (data[bit * 4] ?? 0) > 128 ? 2 ** bit : 0;
      ages.push((performance.timeOrigin + shownAt - clock) % 2 ** 20);
    }
    return ages;
  }, count);
}
