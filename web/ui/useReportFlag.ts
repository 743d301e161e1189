import { useEffect } from "react";

/** Reports true while the condition holds, and false once it doesn't, or the component is gone. */
export function useReportFlag(condition: boolean, report: (holds: boolean) => void): void {
  useEffect(() => {
    if (!condition) return;
    report(true);
    return () => report(false);
  }, [condition, report]);
}
