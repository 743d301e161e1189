/** Ungrouped toasts are dropped while this many are open, so that a burst of failures cannot bury the page. */
export const MAX_OPEN_TOASTS = 8;
const MAX_TOASTS_ON_SCREEN = 3;

export interface QueuedToast<Content> {
  content: Content;
  /** One toast per key; a second one takes the first one's place. */
  key?: string;
  /** How old the toast may be when its turn comes; 0 for any age. */
  maxAgeMs: number;
  /** Until it is closed, on top of those that go by themselves: it must never keep the page from telling more. */
  stays?: boolean;
  onOpen?: () => void;
  onClose?: () => void;
}

/**
 * "here": at the page; "elsewhere": the page can be seen, but its reader works in another program;
 * "gone": nobody sees it.
 */
export type ToastReader = "here" | "elsewhere" | "gone";

export interface ToastDisplay<Content> {
  show(id: string, content: Content): void;
  replace(id: string, content: Content): void;
  close(id: string): void;
}

interface OpenToast<Content> {
  id: string;
  toast: QueuedToast<Content>;
  requestedAt: number;
  onScreen: boolean;
}

/**
 * Decides which toasts are on screen and which wait. The waiting list is kept here and not in the display:
 * one list holds every toast that has not closed yet, so whichever way a toast goes, it counts no longer.
 */
export function createToastQueue<Content>(display: ToastDisplay<Content>, now: () => number = Date.now) {
  let open: OpenToast<Content>[] = [];
  let lastId = 0;
  let reader: ToastReader = "here";

  const passing = () => open.filter(({ toast }) => !toast.stays);
  const openToastCount = () => passing().length;

  /** What came while the reader was away is news until they are back. */
  function follow(next: ToastReader): void {
    reader = next;
    if (reader === "here") for (const entry of open) entry.requestedAt = now();
    fillScreen();
  }

  function present(toast: QueuedToast<Content>): void {
    const earlier = toast.key ? open.find((entry) => entry.toast.key === toast.key) : undefined;
    if (earlier) {
      earlier.toast = toast;
      earlier.requestedAt = now();
      if (earlier.onScreen) display.replace(earlier.id, toast.content);
      return;
    }
    if (!toast.key && !toast.stays && openToastCount() >= MAX_OPEN_TOASTS) return;
    lastId += 1;
    open.push({ id: `toast-${lastId}`, toast, requestedAt: now(), onScreen: false });
    fillScreen();
  }

  function fillScreen(): void {
    while (reader !== "gone") {
      const isFull = passing().filter((entry) => entry.onScreen).length >= MAX_TOASTS_ON_SCREEN;
      const next = open.find((entry) => !entry.onScreen && (entry.toast.stays || !isFull));
      if (!next) return;
      const { maxAgeMs, stays } = next.toast;
      if (reader === "here" && !stays && maxAgeMs > 0 && now() - next.requestedAt > maxAgeMs) {
        remove(next);
        continue;
      }
      next.onScreen = true;
      display.show(next.id, next.toast.content);
      next.toast.onOpen?.();
    }
  }

  function remove(entry: OpenToast<Content>): void {
    if (!open.includes(entry)) return;
    open = open.filter((other) => other !== entry);
    entry.toast.onClose?.();
  }

  /** For the display to call when a toast leaves the screen. */
  function closed(id: string): void {
    const entry = open.find((other) => other.id === id);
    if (!entry) return;
    remove(entry);
    fillScreen();
  }

  function dismiss(key: string): void {
    const entry = key ? open.find((other) => other.toast.key === key) : undefined;
    if (!entry) return;
    if (entry.onScreen) display.close(entry.id);
    // A display without a host yet forgets the toast silently.
    closed(entry.id);
  }

  function dismissWhere(isMeant: (toast: QueuedToast<Content>) => boolean): void {
    const meant = open.filter(({ toast }) => isMeant(toast));
    open = open.filter((entry) => !meant.includes(entry));
    for (const entry of meant) {
      if (entry.onScreen) display.close(entry.id);
      entry.toast.onClose?.();
    }
    fillScreen();
  }

  return {
    present,
    follow,
    closed,
    dismiss,
    dismissAll: () => dismissWhere(() => true),
    /** Toasts without an age limit hold on any page, and stay. */
    dismissNews: () => dismissWhere(({ maxAgeMs }) => maxAgeMs > 0),
  };
}
