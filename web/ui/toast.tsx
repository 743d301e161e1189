import { CircleAlert, CircleX, Info } from "lucide-react";
import type { ReactNode } from "react";
import { cssTransition, toast as display, type ToastOptions } from "react-toastify/unstyled";
import { ActionToastBody, type ToastAction, ToastBody } from "./ToastBody";
import { createToastQueue, type ToastReader } from "./toastQueue";

const toastTransition = cssTransition({
  enter: "animate-appear",
  exit: "animate-vanish",
  collapseDuration: 160,
});

export const ACTION_TOAST_DURATION_MS = 10_000;
export const DEFAULT_TOAST_MAX_AGE_MS = 10_000;
export const TOAST_TEXT_LIMIT = 200;

export const TOAST_DEFAULTS: ToastOptions = {
  position: "top-left",
  autoClose: 5000,
  hideProgressBar: true,
  closeOnClick: true,
  pauseOnHover: true,
  draggable: true,
  className: "custom-toast",
  pauseOnFocusLoss: false,
  transition: toastTransition,
  closeButton: false,
  icon: false,
};

interface Grouping {
  /** One toast per key is shown; another one with the same key replaces it in place. */
  group?: string;
  /** How long after the call the toast may still appear; 0 for no limit. */
  maxAgeMs?: number;
}

type DisplayOptions = Omit<ToastOptions, "toastId" | "updateId">;

export interface NoticeOptions extends Grouping, DisplayOptions {
  /** Instead of the kind's icon; null shows none. */
  customIcon?: ReactNode;
}

export interface ActionToastOptions extends Grouping, DisplayOptions {
  message?: string;
  actions: ToastAction[];
  /** Before the texts: an avatar, for example. */
  leading?: ReactNode;
}

interface ToastContent {
  body: ReactNode;
  options: ToastOptions;
}

const KINDS = {
  error: {
    icon: <CircleX size={20} strokeWidth={1.75} />,
    tone: "text-danger",
    autoClose: 6000,
    role: "alert",
  },
  warning: {
    icon: <CircleAlert size={20} strokeWidth={1.75} />,
    tone: "text-warning",
    autoClose: 5000,
    role: "alert",
  },
  info: {
    icon: <Info size={20} strokeWidth={1.75} />,
    tone: "text-ink-muted",
    autoClose: 4000,
    role: "status",
  },
};

function closed(id: string): void {
  // The focus pauses all toasts, and React reports no "blur" of an element that it removes.
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && document.getElementById(id)?.contains(focused)) focused.blur();
  queue.closed(id);
}

const queue = createToastQueue<ToastContent>({
  show: (id, { body, options }) => {
    display(body, { ...options, toastId: id, onClose: () => closed(id) });
  },
  replace: (id, { body, options }) => {
    // The display lays the new options over the old ones, and puts an update off by 100 ms,
    // which would bring back a toast that closes meanwhile.
    display.update(id, {
      onClick: undefined,
      style: undefined,
      ...options,
      render: () => body,
      delay: undefined,
      onClose: () => closed(id),
    });
  },
  close: (id) => display.dismiss(id),
});

export function truncateToastText<Text extends string | undefined>(text: Text): Text | string {
  if (!text || text.length <= TOAST_TEXT_LIMIT) return text;
  return `${text.slice(0, TOAST_TEXT_LIMIT - 1)}…`;
}

function presentToast(body: ReactNode, all: DisplayOptions, key: string | undefined, maxAgeMs: number): void {
  const { onOpen, onClose, ...options } = all;
  const stays = options.autoClose === false;
  queue.present({ content: { body, options }, key, maxAgeMs, stays, onOpen, onClose });
}

type NoticeArguments = [message?: string, options?: NoticeOptions] | [options: NoticeOptions];

function showNotice(kind: keyof typeof KINDS, title: string, args: NoticeArguments): void {
  const [first, second] = args;
  const message = typeof first === "object" ? undefined : first;
  const given = (typeof first === "object" ? first : second) ?? {};
  const { group, maxAgeMs = DEFAULT_TOAST_MAX_AGE_MS, customIcon, ...rest } = given;
  const { icon, tone, autoClose, role } = KINDS[kind];
  presentToast(
    <ToastBody
      icon={customIcon === undefined ? <span className={tone}>{icon}</span> : customIcon}
      title={truncateToastText(title ?? "")}
      message={truncateToastText(message)}
    />,
    { ...TOAST_DEFAULTS, autoClose, role, ...rest },
    group,
    maxAgeMs,
  );
}

function showAction(title: string, given: ActionToastOptions): void {
  const { group, maxAgeMs = 0, message, actions, leading, ...rest } = given;
  const key = group || `action-toast:${title}`;
  presentToast(
    <ActionToastBody
      leading={leading}
      title={truncateToastText(title ?? "")}
      message={truncateToastText(message)}
      actions={actions.map((action) => ({
        ...action,
        onClick: () => {
          queue.dismiss(key);
          action.onClick();
        },
      }))}
    />,
    {
      ...TOAST_DEFAULTS,
      autoClose: ACTION_TOAST_DURATION_MS,
      closeOnClick: false,
      draggable: false,
      ...rest,
    },
    key,
    maxAgeMs,
  );
}

/** The page's short notices. To close one later, give it a `group` key. */
export const toast = {
  error: (title: string, ...args: NoticeArguments) => showNotice("error", title, args),
  warning: (title: string, ...args: NoticeArguments) => showNotice("warning", title, args),
  info: (title: string, ...args: NoticeArguments) => showNotice("info", title, args),
  action: showAction,
  dismiss: (key: string) => queue.dismiss(key),
  dismissAll: () => queue.dismissAll(),
  follow: (reader: ToastReader) => queue.follow(reader),
  /**
   * Closes what belongs to the current page, but not what holds anywhere, such as the offer of a new version.
   */
  dismissNews: () => queue.dismissNews(),
};
