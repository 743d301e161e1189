import { chooseScreen } from "../../publishing/realTime/webPublisherController";
import { isPickLiveAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { presentInstead } from "../presenting/presenting";
import { isSharingScreen } from "./launchedWindow";

/** Captures a window, screen or tab in real time. In the middle of a presentation it goes live at once. */
export async function toggleAppShare(): Promise<void> {
  let isLive = false;
  const isPicked = await chooseScreen(() => {
    // Not sooner: a presentation that ended while the picker was open must not begin again.
    isLive = sharedStore.get(isPickLiveAtom);
  });
  if (!isPicked || !isLive) return;
  const ended = isSharingScreen() ? "the buffered share" : "presenting";
  await presentInstead("browser", [
    "Could not switch to app share",
    `Please try again or stop ${ended} first.`,
  ]);
}
