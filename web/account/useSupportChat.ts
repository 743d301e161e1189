import { useSyncExternalStore } from "react";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { openExternally } from "../platform/openExternally";
import { detectPlatform, hostCapabilities, isMobileOrTablet, Platform } from "../platform/platform";
import { settings } from "../platform/settings";
import { SupportWidget, trackSupportClosed } from "./SupportWidget";

const widget = SupportWidget.getInstance();

/** Where the widget can't run, the help centre opens in the browser. */
const usesHelpCentre = () => isMobileOrTablet() && !hostCapabilities().hasSupportChatOnPhones;

/** False in a build that names no way to reach support. */
const hasSupport = () =>
  Boolean(
    usesHelpCentre() ? settings.helpCentreRequestUrl : settings.supportWidgetUrl && settings.supportWidgetKey,
  );

function showSupport(): void {
  if (!hasSupport()) return;
  const platform = detectPlatform();
  mixpanelService.track(
    platform === Platform.DESKTOP
      ? MixpanelEvent.DesktopOpenChatSupport
      : MixpanelEvent.MeetingRoomOpenChatSupport,
  );
  if (usesHelpCentre()) return void openExternally(settings.helpCentreRequestUrl, platform);
  // Only now: the vendor's script stays out of pages on which nobody asks for support.
  widget.initialize(settings.supportWidgetKey);
  widget.show();
}

function hideSupport(): void {
  trackSupportClosed();
  widget.hide();
}

const setUserInfo = (name?: string, email?: string) => widget.setUserInfo(name, email);

export function useSupportChat() {
  return {
    hasSupport: hasSupport(),
    showSupport,
    hideSupport,
    setUserInfo,
    isLoading: useSyncExternalStore(widget.onLoadingChange, () => widget.isLoading),
  };
}
