function safely(kind: "localStorage" | "sessionStorage") {
  return {
    read(key: string): string | null {
      try {
        return window[kind].getItem(key);
      } catch {
        return null;
      }
    },

    /** Null removes the entry. */
    write(key: string, value: string | null): void {
      try {
        if (value === null) window[kind].removeItem(key);
        else window[kind].setItem(key, value);
      } catch {
        // Refused or full: then it holds as long as the page.
      }
    },
  };
}

export type PageStorage = ReturnType<typeof safely>;

// A browser may refuse storage to a framed page, and then throws as soon as it is named.
/** Shared by all tabs, and kept. */
export const browserStorage = safely("localStorage");
/** One tab's own, over reloads. */
export const tabStorage = safely("sessionStorage");
