/*
 * Puts scripted presenters on air with generated video instead of a stored file. `present`
 * prepares the frames, enters the meeting through the shared `presenters`, and starts a
 * presentation whose publish step sends those frames to the gateway room. The function that ends a
 * room's video is kept by room id, and it runs when the seat ends or when the service stops.
 */
import type { HdrTransfer } from "../../../web/media/info/transferClass";
import { drawTestPicture } from "../../engine/testPicture";
import type { GatewayAccess } from "../../gateway/gatewayAccess";
import type { Seats } from "../meeting/seats";
import { chartPicture, LIVE_SIZE } from "./livePictures";
import type { Cast, Presenters } from "./presenters";

/**
 * A cast has either a tint, for numbered SDR frames, or a transfer, for the HDR chart. The `in`
 * checks below rely on this to choose the frames and the media info.
 */
type LiveCast = Cast & { title: string } & ({ tint: [u: number, v: number] } | { transfer: HdrTransfer });

export const LIVE_PRESENTERS = {
  red: {
    email: "ruby@presenters.example",
    name: "Ruby Stone",
    title: "Red numbered frames",
    tint: [112, 176],
  },
  green: {
    email: "fern@presenters.example",
    name: "Fern Wood",
    title: "Green numbered frames",
    tint: [100, 88],
  },
  hlg: { email: "hal@presenters.example", name: "Hal Gamma", title: "HDR chart in HLG", transfer: "hlg" },
  pq: { email: "pia@presenters.example", name: "Pia Quant", title: "HDR chart in PQ", transfer: "pq" },
} satisfies Record<string, LiveCast>;

export type LivePresenterName = keyof typeof LIVE_PRESENTERS;

interface LiveOptions {
  forensicWatermarkEnabled?: boolean;
  /** Of the PQ chart. */
  peakNits?: number;
}

interface LivePresenterDeps {
  presenters: Presenters;
  gateway: GatewayAccess;
  seats: Seats;
}

/** Scripted presenters who publish video through the gateway. */
export function openLivePresenters({ presenters, gateway, seats }: LivePresenterDeps) {
  /** The stop function of each room's video. */
  const publishing = new Map<string, () => void>();
  // Rooms without an entry, such as those of a sample video, pass through here without effect.
  seats.onEnd(({ roomId }) => {
    publishing.get(roomId)?.();
    publishing.delete(roomId);
  });

  return {
    /** Starts a presentation, in place of this presenter's running one. Returns the room id. */
    async present(meetingId: string, name: LivePresenterName, options: LiveOptions = {}): Promise<string> {
      const cast: LiveCast = LIVE_PRESENTERS[name];
      const { forensicWatermarkEnabled, peakNits = 1000 } = options;
      // On demand: it loads a native WebRTC library.
      const { publishBarely } = await import("../../engine/barePublisher");
      // The frames come before the meeting is touched, so a chart that fails to encode leaves the
      // running presentation as it was.
      const frameAt = await framesOf(cast);
      const presenter = await presenters.enter(cast, meetingId);
      // `enter` may return the connection that is already presenting, so its seat is released
      // before a new one is taken.
      await presenter.stop();

      const transfer = "transfer" in cast ? cast.transfer : undefined;
      // Only PQ carries a peak: without options it is 1000, while HLG and SDR leave it undefined
      // even if `peakNits` is given.
      const hdrPeakNits = transfer === "pq" ? peakNits : undefined;
      const video = { ...LIVE_SIZE, fps: 30, transfer: transfer ?? "sdr", peakNits: hdrPeakNits } as const;
      const mediaInfo = {
        source: { video: { ...video, bitDepth: transfer ? 10 : 8 } },
        sending: { video: { ...video, codec: "VP9", bitDepth: 8 } },
      };
      return presenter.start(
        { sourceType: "window", forensicWatermarkEnabled },
        async ({ video_room_id: room, pin }) => {
          const stop = await publishBarely(await gateway.get(), Number(room), String(pin), frameAt);
          // The seat can end while `publishBarely` is still pending. `onEnd` then found no entry
          // to stop, so the video has to be stopped here or it would run on without a seat.
          if (seats.byRoom(String(room))) publishing.set(String(room), stop);
          else stop();
        },
        { colorTransfer: transfer, hdrPeakNits, mediaInfo },
      );
    },
    // This does not touch `publishing`; the room's entry goes when its seat ends.
    leave: (name: LivePresenterName) => presenters.leave(LIVE_PRESENTERS[name]),
    stop(): void {
      for (const stop of publishing.values()) stop();
      publishing.clear();
    },
  };
}

export type LivePresenters = ReturnType<typeof openLivePresenters>;

async function framesOf(cast: LiveCast) {
  // Tinted frames are drawn anew for each number, whereas the chart is decoded once and the same
  // picture is returned for every frame.
  if ("tint" in cast) return (number: number) => drawTestPicture(LIVE_SIZE, number, cast.tint);
  const chart = await chartPicture(cast.transfer);
  return () => chart;
}
