import { type KeyboardEvent, useEffect, useRef } from "react";
import { toast as display, ToastContainer } from "react-toastify/unstyled";
import { detectPlatform, Platform } from "../platform/platform";
import "./toast.css";
import { TOAST_DEFAULTS, toast } from "./toast";
import type { ToastReader } from "./toastQueue";

/** A focused toast closes with the keys that press a button, as it does with a click. */
function pressFocusedToast(event: KeyboardEvent<HTMLElement>): void {
  const target = event.target as HTMLElement;
  if (!target.classList.contains("custom-toast")) return;
  if (event.key !== "Enter" && event.key !== " ") return;
  event.preventDefault();
  target.click();
}

/** The focus says nothing about a meeting client's frame: it has none until somebody presses into it. */
function findReader(): ToastReader {
  if (document.hidden) return "gone";
  return detectPlatform() === Platform.DESKTOP && !document.hasFocus() ? "elsewhere" : "here";
}

/** Lets the notices wait for their reader. The style sheet stops their time by `data-reader`. */
function followReader(host: HTMLElement): () => void {
  const listening = new AbortController();
  const follow = () => {
    const reader = findReader();
    if (reader === host.dataset.reader) return;
    // Browsers compute no styles in a hidden page. Without this, the time that began before would end with the first
    // frame after the return.
    host.getBoundingClientRect();
    host.dataset.reader = reader;
    toast.follow(reader);
  };
  follow();
  document.addEventListener("visibilitychange", follow, listening);
  for (const change of ["focus", "blur"]) window.addEventListener(change, follow, listening);
  return () => listening.abort();
}

/** Shows the page's toasts; mounted once, at the root. */
export function AppToastContainer() {
  const host = useRef<HTMLDivElement>(null);
  useEffect(() => (host.current ? followReader(host.current) : undefined), []);
  // Toasts of a host that is gone never report that they closed.
  useEffect(() => () => toast.dismissAll(), []);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the toasts inside take the focus
    <div
      ref={host}
      data-theme="dark"
      onKeyDown={pressFocusedToast}
      onFocus={() => display.pause()}
      onBlur={() => display.play()}
    >
      <ToastContainer {...TOAST_DEFAULTS} className="toast-host" theme="dark" aria-label="Notices, Alt+T" />
    </div>
  );
}
