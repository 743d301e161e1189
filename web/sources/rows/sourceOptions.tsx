import { Blocks, FileVideo, MonitorUp } from "lucide-react";
import type { OptionState } from "../../policy/deliveryOptions";

export const APP_INTEGRATIONS_TITLE = "App integrations";

/* The ways to add something, as the console and the meeting's panel name them. With `hasContent` they add to a list. */

export const videoFileOption = (hasContent: boolean) => ({
  icon: <FileVideo size={16} aria-hidden />,
  title: hasContent ? "Add video file" : "Present video file",
  subtitle: "Select any .mp4 or WebM",
});

export const screenshareOption = (hasContent: boolean) => ({
  icon: <MonitorUp size={16} aria-hidden />,
  title: hasContent ? "Add screenshare" : "Present your screen",
  subtitle: "Select any window or tab",
});

/** The state of an entry that is offered. */
export const openUnless = (disabled: { reason: string } | undefined): OptionState =>
  disabled ? { status: "disabled", ...disabled } : { status: "available" };

export const INTEGRATIONS_OPTION = {
  icon: <Blocks size={16} aria-hidden />,
  title: APP_INTEGRATIONS_TITLE,
  subtitle: "Share media directly from other apps",
};
