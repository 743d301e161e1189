import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { useAtomValue } from "../../../stores/sharedStore";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { closeSidePanel, sidePanelAtom } from "./sidePanel";

/** As long as the slide, after which the panel that slid out is removed. */
const SLIDE_MS = 300;

/** Slides in beside the sources, or over them where there is no room. */
export function SidePanelFrame() {
  const Shown = useAtomValue(sidePanelAtom);
  const [Kept, setKept] = useState(() => Shown);
  if (Shown && Shown !== Kept) setKept(() => Shown);
  useEffect(() => {
    if (Shown) return;
    const timer = setTimeout(setKept, SLIDE_MS, null);
    return () => clearTimeout(timer);
  }, [Shown]);

  const panel = useRef<HTMLElement>(null);
  const opener = useRef<Element>(null);
  // Without the focus, the keyboard's next step would lead out of the popover.
  useLayoutEffect(() => {
    const focused = document.activeElement;
    const isInside = panel.current?.contains(focused) ?? false;
    if (Shown && !isInside) opener.current = focused;
    if (!Shown && isInside && opener.current instanceof HTMLElement) opener.current.focus();
  }, [Shown]);

  return (
    <div
      className={mergeClassNames(
        "overflow-hidden rounded-r-lg transition-[width] duration-slow max-[752px]:absolute max-[752px]:inset-y-0 max-[752px]:right-0 max-[752px]:rounded-lg",
        Shown ? "w-90 max-[752px]:w-full" : "w-0",
      )}
    >
      {Kept && (
        <aside
          ref={panel}
          inert={!Shown}
          className="h-full w-90 overflow-y-auto border-l border-line bg-panel px-4 py-2 max-[752px]:w-full max-[752px]:border-l-0"
        >
          <Kept onClose={closeSidePanel} />
        </aside>
      )}
    </div>
  );
}
