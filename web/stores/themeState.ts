import { useCallback } from "react";
import { browserStorage } from "../platform/browserStorage";
import { atom, useAtom } from "./sharedStore";

export const Theme = { DARK: "dark", LIGHT: "light" } as const;
export type Theme = (typeof Theme)[keyof typeof Theme];

export const THEME_LABELS: Record<Theme, string> = { dark: "Dark", light: "Light" };
export const THEME_STORAGE_KEY = "tessavon-theme";
export const DEFAULT_THEME: Theme = Theme.LIGHT;

const THEMES: readonly Theme[] = [Theme.DARK, Theme.LIGHT];

export function readStoredTheme(): Theme {
  const stored = browserStorage.read(THEME_STORAGE_KEY);
  return THEMES.find((theme) => theme === stored) ?? DEFAULT_THEME;
}

/** Light is the look of a root without a theme. */
export function applyTheme(theme: Theme): void {
  const root = document.documentElement;
  root.classList.remove(...THEMES);
  root.removeAttribute("data-theme");
  if (theme === Theme.LIGHT) return;
  root.classList.add(theme);
  root.setAttribute("data-theme", theme);
}

export const themeAtom = atom<Theme>(readStoredTheme());

export function useTheme() {
  const [theme, write] = useAtom(themeAtom);
  const setTheme = useCallback(
    (next: Theme) => {
      write(next);
      browserStorage.write(THEME_STORAGE_KEY, next);
      applyTheme(next);
    },
    [write],
  );
  return { theme, setTheme, themes: THEMES };
}
