import { type KeyboardEvent, useEffect } from "react";
import { toast as display, ToastContainer } from "react-toastify/unstyled";
import "./toast.css";
import { TOAST_DEFAULTS, toast } from "./toast";

/** A focused toast closes with the keys that press a button, as it does with a click. */
function pressFocusedToast(event: KeyboardEvent<HTMLElement>): void {
  const target = event.target as HTMLElement;
  if (!target.classList.contains("custom-toast")) return;
  if (event.key !== "Enter" && event.key !== " ") return;
  event.preventDefault();
  target.click();
}

/** Shows the page's toasts; mounted once, at the root. */
export function AppToastContainer() {
  // Toasts of a host that is gone never report that they closed.
  useEffect(() => () => toast.dismissAll(), []);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the toasts inside take the focus
    <div
      data-theme="dark"
      onKeyDown={pressFocusedToast}
      onFocus={() => display.pause()}
      onBlur={() => display.play()}
    >
      <ToastContainer {...TOAST_DEFAULTS} className="toast-host" theme="dark" aria-label="Notices, Alt+T" />
    </div>
  );
}
