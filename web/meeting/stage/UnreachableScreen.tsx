import { hasWebRTC } from "../../platform/platform";
import { StageNotice } from "../../ui/StageNotice";
import { watchAgain } from "./watchAgain";

/** The service still lists the presentation, but this page can't receive it. */
export function UnreachableScreen({ needsWebRTC = false }: { needsWebRTC?: boolean }) {
  if (needsWebRTC && !hasWebRTC()) {
    return (
      <StageNotice
        role="alert"
        title="This browser can't show live presentations"
        body="WebRTC is missing, or turned off. Turn it on, or open the meeting in another browser."
      />
    );
  }
  return (
    <StageNotice
      role="alert"
      title="This presentation can't be reached"
      body={
        needsWebRTC
          ? "Your network may block live video. Ask the presenter for a buffered one."
          : "It may still be running. Check your connection, then try again."
      }
      action={{ label: "Try again", onClick: watchAgain }}
    />
  );
}
