function safely(kind: "localStorage" | "sessionStorage") {
  return {
    read(key: string): string | null {
      try {
        return window[kind].getItem(key);
      } catch {
        return null;
      }
    },

    keys(): string[] {
      try {
        return Object.keys(window[kind]);
      } catch {
        return [];
      }
    },

    /** Null removes the entry. */
    write(key: string, value: string | null): void {
      try {
        if (value === null) window[kind].removeItem(key);
        else window[kind].setItem(key, value);
      } catch {
        // Storage is refused or full: the value then lasts as long as the page.
      }
    },
  };
}

export type PageStorage = Pick<ReturnType<typeof safely>, "read" | "write">;

// A browser may refuse storage to a framed page, and then throws on any access to the property.
/** Shared by all tabs, and kept. */
export const browserStorage = safely("localStorage");
/** For this tab only. Survives reloads. */
export const tabStorage = safely("sessionStorage");
