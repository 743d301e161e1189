import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { chooseScreen } from "../../publishing/realTime/webPublisherController";
import { isPickLiveAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { isBufferedLiveAtom } from "../../streaming/store/liveState";
import { appShareFailure, presentInstead } from "../presenting/presenting";
import { isSharingScreen } from "./launchedWindow";

/** Captures a window, screen or tab in real time. In the middle of a presentation it goes live at once. */
export async function toggleAppShare(): Promise<void> {
  let isLive = false;
  const isPicked = await chooseScreen(() => {
    // Not sooner: a presentation that ended while the picker was open must not begin again.
    isLive = sharedStore.get(isPickLiveAtom);
  });
  if (!isPicked || !isLive) return;
  if (sharedStore.get(isBufferedLiveAtom)) mixpanelService.track(MixpanelEvent.MeetingRoomStartPresenting);
  await presentInstead("browser", appShareFailure(isSharingScreen() ? "the buffered share" : undefined));
}
