import { useEffect, useState } from "react";
import { copyText } from "./clipboard";

const COPIED_MS = 2000;

/** For a button that says for a moment that it has copied. */
export function useCopy(copiedMs = COPIED_MS) {
  /** 0 once the button no longer says so. */
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(0), copiedMs);
    return () => clearTimeout(timer);
  }, [copiedAt, copiedMs]);

  return {
    isCopied: copiedAt > 0,
    /** Resolves to whether the text was copied; never fails. */
    async copy(text: string): Promise<boolean> {
      const hasCopied = await copyText(text);
      setCopiedAt(hasCopied ? Date.now() : 0);
      return hasCopied;
    },
  };
}
