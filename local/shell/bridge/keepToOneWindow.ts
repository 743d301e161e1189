import { tell } from "./hostChannel";

const OWN_FRAMES = new Set(["", "_self", "_parent", "_top"]);

function report(address: string): void {
  try {
    tell({ type: "newWindow", url: new URL(address, document.baseURI).href });
  } catch {
    // Not a URL: no browser would open it either.
  }
}

/**
 * Forwards every request for a new window to the desktop process. By the time the browser reports a new
 * window its URL has already been requested, so the request is intercepted in the page.
 */
export function keepToOneWindow(): void {
  window.open = (url = "") => {
    report(String(url));
    return null;
  };
  const onClick = (event: MouseEvent): void => {
    const link = event
      .composedPath()
      .find((target): target is HTMLAnchorElement => target instanceof HTMLAnchorElement);
    if (!link?.href || link.hasAttribute("download") || event.defaultPrevented) return;
    const wantsWindow =
      !OWN_FRAMES.has(link.target) || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!wantsWindow) return;
    event.preventDefault();
    report(link.href);
  };
  // Bubbling up to the window: the page's own handlers have had their say.
  addEventListener("click", onClick);
  addEventListener("auxclick", onClick);
}
