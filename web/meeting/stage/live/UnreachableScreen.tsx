import { StageNotice } from "../../../ui/StageNotice";
import { watchAgain } from "../watchAgain";

/** The service still lists the presentation, but every attempt to receive it failed. */
export function UnreachableScreen() {
  return (
    <StageNotice
      role="alert"
      title="This presentation can't be reached"
      body="It may still be running. Check your connection, then try again."
      action={{ label: "Try again", onClick: watchAgain }}
    />
  );
}
