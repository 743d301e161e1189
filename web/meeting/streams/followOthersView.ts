import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { atom, followAtom } from "../../stores/sharedStore";
import { tellWhatOthersSee } from "../../streaming/store/othersSee";
import { commonPresentationAtom, isBroughtHereAtom } from "./streamsState";

const STARTED_HERE = Symbol("started here");
const BROUGHT_HERE = Symbol("brought here");

/** What everybody sees while the participant presents: that, or whose presentation else. Undefined while it changes. */
const shownAtom = atom((get) => {
  const own = get(ownPresentationAtom);
  const shown = own && get(commonPresentationAtom);
  if (!shown) return own === null ? null : undefined;
  if (shown.roomId !== own.roomId) return shown.userName;
  return get(isBroughtHereAtom) ? BROUGHT_HERE : STARTED_HERE;
});

/** Tells a presenter what everybody sees, unless their press of Start has just led to it. Returns the function that ends this. */
export function followOthersView(): () => void {
  let hasWaited = false;
  const unfollow = followAtom(shownAtom, (shown) => {
    if (shown === undefined) return;
    const isOthers = typeof shown === "string";
    hasWaited = isOthers || (hasWaited && shown !== null);
    if (isOthers) tellWhatOthersSee({ presentationOf: shown });
    else tellWhatOthersSee(hasWaited || shown === BROUGHT_HERE ? "it now" : null);
  });
  return () => {
    unfollow();
    tellWhatOthersSee(null);
  };
}
