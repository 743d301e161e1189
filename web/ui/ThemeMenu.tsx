import { Moon, Sun } from "lucide-react";
import { THEME_LABELS, type Theme, useTheme } from "../stores/themeState";
import { Button } from "./Button";
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from "./DropdownMenu";
import { mergeClassNames } from "./mergeClassNames";

function ThemeIcon({ theme, size }: { theme: Theme; size: number }) {
  return theme === "dark" ? <Moon size={size} /> : <Sun size={size} />;
}

export function ThemeMenu({ className }: { className?: string }) {
  const { theme, setTheme, themes } = useTheme();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" aria-label="Theme" className={mergeClassNames("px-1.5", className)}>
          <ThemeIcon theme={theme} size={20} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" sideOffset={5}>
        {themes.map((choice) => (
          <DropdownMenuItem
            key={choice}
            aria-current={choice === theme || undefined}
            className={choice === theme ? "font-medium" : undefined}
            onSelect={() => setTheme(choice)}
          >
            <ThemeIcon theme={choice} size={16} />
            {THEME_LABELS[choice]}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
