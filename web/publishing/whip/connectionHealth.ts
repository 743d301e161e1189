import type { ScreenshareSender } from "./keyFrames";

const SNAPSHOT_DELAYS_MS = [3_000, 20_000, 45_000, 90_000, 150_000];
const KEY_FRAME_REPORT_MS = 30_000;

type StatsRecord = Record<string, number | string | undefined>;

async function readStats(peer: RTCPeerConnection): Promise<{ video: StatsRecord; remote: StatsRecord }> {
  const found: Record<string, StatsRecord> = {};
  (await peer.getStats()).forEach((report) => {
    if (report.kind === "video") found[report.type] = report;
  });
  return { video: found["outbound-rtp"] ?? {}, remote: found["remote-inbound-rtp"] ?? {} };
}

async function logSnapshot(peer: RTCPeerConnection, delayMs: number): Promise<void> {
  const { video, remote } = await readStats(peer);
  console.info(`[WhipScreenshare] after ${delayMs / 1000}s:`, {
    framesEncoded: video.framesEncoded,
    size: `${video.frameWidth}x${video.frameHeight}`,
    fps: video.framesPerSecond,
    limitation: video.qualityLimitationReason,
    nacks: video.nackCount,
    retransmitted: video.retransmittedPacketsSent,
    plis: video.pliCount,
    targetBitrate: video.targetBitrate,
    lost: remote.packetsLost,
    roundTripTime: remote.roundTripTime,
  });
  if (delayMs === SNAPSHOT_DELAYS_MS[0] && !video.framesEncoded) {
    console.error(
      "[WhipScreenshare] NO frames encoded — the published track is not delivering. Viewers will hang on “Loading remote stream”.",
    );
  }
}

/** For reports of a share that viewers never saw. */
export function logConnectionHealth(
  peer: RTCPeerConnection,
  sender: ScreenshareSender,
  signal: AbortSignal,
): void {
  const timers = SNAPSHOT_DELAYS_MS.map((delayMs) =>
    setTimeout(() => logSnapshot(peer, delayMs).catch(() => {}), delayMs),
  );
  let last = { requested: 0, encoded: 0 };
  const keyFrames = setInterval(async () => {
    const { video } = await readStats(peer).catch(() => ({ video: {} as StatsRecord }));
    const now = { requested: sender.requested, encoded: Number(video.keyFramesEncoded ?? 0) };
    console.info(
      `[WhipScreenshare] key frames in 30 s: ${now.requested - last.requested} requested, ${now.encoded - last.encoded} encoded; in total ${now.requested} and ${now.encoded}`,
    );
    last = now;
  }, KEY_FRAME_REPORT_MS);
  signal.addEventListener("abort", () => {
    for (const timer of timers) clearTimeout(timer);
    clearInterval(keyFrames);
  });
}
