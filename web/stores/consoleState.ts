import { atom } from "./sharedStore";
import { storedSwitch } from "./storedSwitch";
import { IntegrationPanel, SHARE_AUDIO_KEY } from "./vocabulary";

export const integrationPanelAtom = atom<IntegrationPanel>(IntegrationPanel.Default);

/** The desktop console's main window is in its compact form. */
export const mainWindowCollapsedAtom = atom(false);

/** The console's right-hand panel shows the smooth-streaming settings instead of the security settings. */
export const smoothStreamingPanelAtom = atom(false);

/**
 * A window or screen is shared with its system audio. Remembered, since a window that is picked while live is on air
 * before its sound could be switched off.
 */
export const shareAudioAtom = storedSwitch(SHARE_AUDIO_KEY, true);

/** A protected source was chosen while the browser's graphics acceleration is off. */
export const graphicsAccelerationPromptAtom = atom(false);
