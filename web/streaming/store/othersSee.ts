import { userAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";

/** What others see of the participant's presentation, where that isn't what Start lets expect. */
type OthersSee =
  /** No meeting is open. */
  | "nothing"
  /** It has come to them without a press of Start. */
  | "it now"
  /** Its presenter has closed the meeting, and perhaps left the call. */
  | "it still"
  | { presentationOf: string };

/** Many join their meeting as a guest, or with another address, and a presentation is shown only where its account is. */
export const accountHint = (email: string | undefined) =>
  email
    ? `This app is signed in as ${email}. Sign in here as you are in the meeting, or there with this address.`
    : "Sign in there with the same account.";
export const meetingHint = (email: string | undefined) =>
  `Open Quorvane in your meeting. ${accountHint(email)}`;

const NOTICE = { group: "others-see", autoClose: false } as const;

function textsOf(seen: OthersSee): [title: string, body: string] {
  switch (seen) {
    case "nothing":
      return ["Nobody can see your presentation yet", meetingHint(sharedStore.get(userAtom)?.email)];
    case "it now":
      return ["Everybody in this meeting now sees what you present", "Stop ends it."];
    case "it still":
      return [
        "You still present in a meeting that you have closed",
        "Others there see it until you press Stop.",
      ];
    default:
      return [`Everybody sees ${seen.presentationOf}'s presentation`, "Yours follows when it ends."];
  }
}

/** One notice for all of it, which goes when it is no longer true. */
export function tellWhatOthersSee(seen: OthersSee | null): void {
  if (seen) toast.warning(...textsOf(seen), NOTICE);
  else toast.dismiss(NOTICE.group);
}
