import Hls, { type FragmentEntity } from "hls.js";

/** A fragment that is reported as a gap this often in a row is requested anyway. */
const FORCE_AFTER_REPORTS = 10;

/** Private fields of hls.js, which is why its version is pinned. */
export interface HlsGapInternals {
  streamController?: {
    tick(): void;
    fragmentTracker?: { fragments?: Record<string, FragmentEntity>; hasGaps: boolean };
  };
}

/**
 * The playlist of a file that is being uploaded lists its missing segments as gaps. hls.js remembers a gap for
 * good; this makes it load the segment once the upload has delivered it.
 */
export function reloadFilledGaps(hls: Hls, isCurrent: () => boolean): void {
  let streak: { sn: unknown; reports: number } | undefined;

  hls.on(Hls.Events.ERROR, (_, { details, frag }) => {
    if (details !== Hls.ErrorDetails.FRAG_GAP || !isCurrent()) return;
    streak = { sn: frag?.sn, reports: streak && streak.sn === frag?.sn ? streak.reports + 1 : 1 };
    if (typeof frag?.sn !== "number" || streak.reports % FORCE_AFTER_REPORTS !== 0) return;
    frag.gap = false;
    console.info(`[DAM-GAP] force-skip sn=${frag.sn}`);
  });

  hls.on(Hls.Events.LEVEL_LOADED, (_, { details }) => {
    if (!streak) return;
    const { streamController } = hls as unknown as HlsGapInternals;
    const tracker = streamController?.fragmentTracker;
    const tracked = tracker?.fragments;
    if (!streamController || !tracked) {
      console.warn("[DAM-GAP] fragmentTracker.fragments unavailable — cannot clear gaps");
      return;
    }
    const gaps = Object.entries(tracked).filter(([, { body }]) => body.gap);
    // hls.js copies the flag from the previous playlist; only the tag says whether a segment is still missing.
    for (const frag of details.fragments) frag.gap &&= frag.tagList.some(([tag]) => tag === "GAP");
    const stillMissing = new Set(details.fragments.filter(({ gap }) => gap).map(({ sn }) => sn));
    const filled = gaps.filter(([, { body }]) => !stillMissing.has(body.sn));
    if (filled.length === 0) return;
    for (const [key] of filled) delete tracked[key];
    if (filled.length === gaps.length) tracker.hasGaps = false;
    setTimeout(() => isCurrent() && streamController.tick());
  });
}
