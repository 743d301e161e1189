import { useEffect } from "react";

/** By itself the browser opens a dropped file, in Firefox and Safari in place of the meeting. */
function refuseFileDrop(event: DragEvent): void {
  if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = "none";
}

export function useFileDropGuard(): void {
  useEffect(() => {
    const guard = new AbortController();
    for (const type of ["dragover", "drop"] as const) {
      window.addEventListener(type, refuseFileDrop, { signal: guard.signal });
    }
    return () => guard.abort();
  }, []);
}
