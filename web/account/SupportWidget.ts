import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { browserStorage } from "../platform/browserStorage";
import { detectPlatform, Platform } from "../platform/platform";
import { settings } from "../platform/settings";
import { userAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { toast } from "../ui/toast";

declare global {
  interface Window {
    /** The chat vendor's command function; present once its script has loaded. */
    zE?: (target: "webWidget" | "webWidget:on", command: string, argument?: unknown) => void;
  }
}

/** The meeting is covered while the chat loads, so a script that hangs must not keep it covered. */
const LOAD_TIMEOUT_MS = 20_000;
/**
 * The account whose conversation the vendor's script keeps, over a reload and also when its session ends. That of a guest
 * goes on when they sign in.
 */
const CHAT_OWNER_KEY = "support-chat-of";
/** They have signed out while the script was not loaded. */
const NOBODY = "nobody";
const ownId = () => sharedStore.get(userAtom)?.id ?? null;

export function trackSupportClosed(): void {
  const isDesktop = detectPlatform() === Platform.DESKTOP;
  mixpanelService.track(
    isDesktop ? MixpanelEvent.DesktopCloseChatSupport : MixpanelEvent.MeetingRoomCloseChatSupport,
  );
}

/** Loads the vendor's chat widget, once for the whole page. It starts hidden and opens only on request. */
export class SupportWidget {
  private static instance: SupportWidget | undefined;

  static getInstance(): SupportWidget {
    SupportWidget.instance ??= new SupportWidget();
    return SupportWidget.instance;
  }

  /** A `show` is waiting for the script. */
  isLoading = false;
  private initialized = false;
  private user: { name?: string; email?: string } | undefined;
  private loadTimeout: ReturnType<typeof setTimeout> | undefined;
  private readonly listeners = new Set<(isLoading: boolean) => void>();

  /** Returns the unsubscribe function. */
  onLoadingChange = (listener: (isLoading: boolean) => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  initialize(key: string): void {
    if (this.initialized) return;
    this.initialized = true;
    const script = document.createElement("script");
    script.id = "ze-snippet";
    script.async = true;
    script.src = `${settings.supportWidgetUrl}?key=${encodeURIComponent(key)}`;
    script.onload = () => this.onReady();
    script.onerror = () => {
      // The next request tries again.
      script.remove();
      this.initialized = false;
      this.giveUp();
    };
    document.head.append(script);
  }

  show(): void {
    if (window.zE) {
      if (this.endOthersChat()) this.identify();
      browserStorage.write(CHAT_OWNER_KEY, ownId());
      this.setLoading(false);
      requestAnimationFrame(() => {
        window.zE?.("webWidget", "show");
        window.zE?.("webWidget", "open");
      });
    } else if (this.initialized) {
      this.setLoading(true);
    }
  }

  hide(): void {
    window.zE?.("webWidget", "hide");
  }

  /** Remembered, because the user is usually known long before the script has loaded. */
  setUserInfo(name?: string, email?: string): void {
    this.user = { ...(name && { name }), ...(email && { email }) };
    this.identify();
  }

  /** The next person at this computer must not find the conversation. */
  forgetUser(): void {
    this.user = undefined;
    this.setLoading(false);
    this.hide();
    if (window.zE) this.endChat();
    else browserStorage.write(CHAT_OWNER_KEY, NOBODY);
  }

  private endChat(): void {
    for (const command of ["chat:end", "logout", "reset"]) window.zE?.("webWidget", command);
    browserStorage.write(CHAT_OWNER_KEY, null);
  }

  /** Returns whether there was one. */
  private endOthersChat(): boolean {
    const owner = browserStorage.read(CHAT_OWNER_KEY);
    if (owner === null || owner === ownId()) return false;
    this.endChat();
    return true;
  }

  private identify(): void {
    if (this.user) window.zE?.("webWidget", "identify", this.user);
  }

  private onReady(): void {
    this.hide();
    this.endOthersChat();
    window.zE?.("webWidget:on", "close", () => {
      trackSupportClosed();
      this.hide();
    });
    this.identify();
    if (this.isLoading) this.show();
  }

  private giveUp(): void {
    if (!this.isLoading) return;
    this.setLoading(false);
    toast.error("Couldn't reach support", "Check your connection and try again.");
  }

  setLoading(isLoading: boolean): void {
    clearTimeout(this.loadTimeout);
    if (isLoading) this.loadTimeout = setTimeout(() => this.giveUp(), LOAD_TIMEOUT_MS);
    this.isLoading = isLoading;
    for (const listener of this.listeners) listener(isLoading);
  }
}
