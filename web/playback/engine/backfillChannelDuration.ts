import { mediaPackageApi } from "../../api/mediaPackageApi";
import { delay } from "../../lib/delay";
import { isPositiveNumber } from "../../lib/numbers";
import { DamType } from "../../stores/vocabulary";
import type { DAMClient } from "../sync/damClient";

const BACKFILL_TRIES = 15;
const BACKFILL_NO_ASSET_DELAY_MS = 3000;
const BACKFILL_RETRY_DELAY_MS = 4000;

/** Asks the service for the duration of a MediaPackage channel that started without one. Never rejects. */
export async function backfillChannelDuration(client: DAMClient, signal: AbortSignal): Promise<void> {
  const isWanted = () => !signal.aborted && !client.isVODMode && client.getDuration() <= 0;
  const wait = (ms: number) => delay(ms, signal).catch(() => {});

  for (let attempt = 0; attempt < BACKFILL_TRIES && isWanted(); attempt++) {
    const { damType, assetId } = client.getDAMStreamData();
    if (damType && damType !== DamType.MEDIAPACKAGE) return;
    if (!damType || !assetId) {
      await wait(BACKFILL_NO_ASSET_DELAY_MS);
      continue;
    }
    try {
      const { metadataDuration: duration } = await mediaPackageApi.getChannel(assetId);
      if (!isWanted() || client.getDAMStreamData().assetId !== assetId) return;
      if (isPositiveNumber(duration)) return client.updateStream({ duration });
    } catch (error) {
      console.warn("[useDamLiveRuntime] MP duration backfill getChannel failed", error);
    }
    await wait(BACKFILL_RETRY_DELAY_MS);
  }
}
