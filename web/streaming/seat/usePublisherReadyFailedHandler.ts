import { useEffect, useEffectEvent } from "react";
import type { SeatEnd } from "./heldSeat";
import { onSeatRefused } from "./ownSeat";

interface PublisherReadyFailedOptions {
  /** Ends what is sent. */
  onCancel: () => Promise<unknown>;
  enabled?: boolean;
  /** The room that `onCancel` is for. Without one, it is for any. */
  getOwnRoomId?: () => string | null | undefined;
}

/** For a page that ends by itself what the service refuses for good. The presenter is told by the seat. */
export function usePublisherReadyFailedHandler(options: PublisherReadyFailedOptions): void {
  const { onCancel, enabled = true, getOwnRoomId } = options;
  const cancel = useEffectEvent(({ record }: SeatEnd): boolean => {
    const ownRoomId = getOwnRoomId?.();
    if (ownRoomId && ownRoomId !== record.roomId) return false;
    onCancel().catch((error: unknown) =>
      console.error("[usePublisherReadyFailedHandler] onCancel threw:", error),
    );
    return true;
  });
  useEffect(() => (enabled ? onSeatRefused((end) => cancel(end)) : undefined), [enabled]);
}
