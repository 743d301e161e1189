import { expect, it, vi } from "vitest";
import { toast } from "../../ui/toast";
import type { SeatEnd } from "./heldSeat";
import { showSeatEnd } from "./showSeatEnd";

it.each<Pick<SeatEnd, "how" | "reason">>([
  { how: "refused", reason: "seat_lost" },
  { how: "refused", reason: "no_video_room" },
  { how: "refused", reason: "of a newer service" },
  { how: "superseded" },
])("keeps the notice for a presenter who looks at another program: %o", (end) => {
  const warning = vi.spyOn(toast, "warning").mockReturnValue();
  showSeatEnd({ record: { pipeline: "engine", roomId: "R", sources: [], connections: [] }, ...end });
  expect(warning).toHaveBeenCalledExactlyOnceWith(
    expect.any(String),
    expect.any(String),
    expect.objectContaining({ autoClose: false }),
  );
});
