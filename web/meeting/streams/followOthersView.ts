import { combineEnds } from "../../lib/combineEnds";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { sendMessage } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { tellWhatOthersSee } from "../../streaming/store/othersSee";
import { commonPresentationAtom } from "./streamsState";

const OWN = Symbol("own presentation");

/** What everybody sees while the participant presents: that, or whose presentation else. Undefined while it changes. */
const shownAtom = atom((get) => {
  const own = get(ownPresentationAtom);
  const shown = own && get(commonPresentationAtom);
  if (!shown) return own === null ? null : undefined;
  return shown.roomId === own.roomId ? OWN : shown.userName;
});

/** Tells a presenter what everybody sees, unless their press of Start has just led to it. Returns the function that ends this. */
export function followOthersView(): () => void {
  let shown: string | typeof OWN | null = null;
  /** The own presentation comes before everybody without a press of Start. */
  let isNews = false;
  const tell = () => {
    if (typeof shown === "string") tellWhatOthersSee({ presentationOf: shown });
    else tellWhatOthersSee(shown && isNews ? "it now" : null);
  };
  return combineEnds(
    followAtom(shownAtom, (next) => {
      if (next === undefined) return;
      // The first list may not name yet what has come along with its presenter.
      isNews = typeof next === "string" || (isNews && (next !== null || shown === null));
      shown = next;
      tell();
    }),
    hear(streamEvents, {
      "stream-auto-linked": ({ userId }) => {
        if (userId !== sharedStore.get(currentUserIdAtom)) return;
        sendMessage("request-streams-sync", {});
        isNews = true;
        tell();
      },
    }),
    () => tellWhatOthersSee(null),
  );
}
