import { useEffect, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { detectPlatform, isIOS, type Platform } from "../../platform/platform";
import { StageNotice } from "../../ui/StageNotice";
import { handOffToBrowser } from "./handOffToBrowser";
import { meetingIdOfPage } from "./meetingIdOfPage";

/** "desktop-app": the desktop application cannot play protected screenshares; "platform": the meeting client. */
type DrmUnsupportedVariant = "platform" | "desktop-app";

const TEXTS = {
  platform: {
    title: "Protected content plays in a separate window for the best quality and security",
    body: undefined,
    action: "Continue to the presentation",
  },
  "desktop-app": {
    title: "Watch this protected screenshare in your browser",
    body: "The Tessavon desktop app can’t play protected screenshares. Open the meeting in Chrome, Edge or Firefox.",
    action: "Open in your browser",
  },
};

/** How analytics names the hosts that can't play protected video. */
const clientTags = (): Record<Platform, string | null> => ({
  web: null,
  desktop: null,
  meet: "meet",
  teams: "teams",
  zoom: isIOS() ? "zoom-ios" : "zoom-android",
});

export function DrmUnsupportedScreen({ variant = "platform" }: { variant?: DrmUnsupportedVariant }) {
  const [isOpening, setOpening] = useState(false);
  useEffect(() => {
    const meetingId = meetingIdOfPage();
    const platform = variant === "desktop-app" ? "desktop" : clientTags()[detectPlatform()];
    if (!meetingId || !platform) return;
    mixpanelService.track(MixpanelEvent.MeetingRoomDrmUnsupported, {
      meetingId,
      platform,
      ...(variant !== "platform" && { content: "screenshare" }),
    });
  }, [variant]);

  const { title, body, action } = TEXTS[variant];
  const open = async () => {
    setOpening(true);
    await handOffToBrowser();
    setOpening(false);
  };
  return (
    <StageNotice
      icon={<img src="/themed/dark/tessavon-full-logo.svg" alt="Tessavon Quorvane" className="h-8" />}
      title={title}
      body={body}
      action={{ label: isOpening ? "Opening…" : action, onClick: () => void open(), disabled: isOpening }}
    />
  );
}
