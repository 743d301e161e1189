import { offerLink } from "../../ui/offerLink";
import { StageNotice } from "../../ui/StageNotice";

function openInTab(): void {
  const url = window.location.href;
  // A tab without an opener reports no window even when it opened: the link is offered then too.
  if (window.open(url, "_blank", "noopener,noreferrer")) return;
  void offerLink(url, {
    copied: "Paste it into a new browser tab to watch.",
    notCopied: "Open in a browser tab",
  });
}

export function SafariMeetUnsupported() {
  return (
    <StageNotice
      className="bg-[rgb(0_0_0/85%)]"
      title="Video playback isn’t supported in Safari inside Google Meet."
      body="Open this meeting in a browser tab to watch."
      action={{ label: "Open in new tab", onClick: openInTab }}
    />
  );
}
