import { Pencil, Type } from "lucide-react";
import { type ReactNode, type Ref, useEffect, useRef } from "react";
import { useAtom } from "../../stores/sharedStore";
import { IconButton } from "../../ui/IconButton";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { useFallbackFocus } from "../../ui/useFallbackFocus";
import { type DrawingTool, shownDrawingToolsAtom } from "../annotations/useDrawingControls";
import { ToolbarButton } from "./ToolbarButton";

const DRAWING_MENU_CLOSE_DELAY_MS = 3000;
const DRAWING_COLOURS = [
  "#FF3B30",
  "#FF9500",
  "#FFD60A",
  "#34C759",
  "#32ADE6",
  "#AF52DE",
  "#FFFFFF",
  "#111111",
];
const ICON = { size: 20, strokeWidth: 1.75 };

interface DrawingToolsMenuProps {
  isDrawing: boolean;
  onToggleDrawing(): void;
  tool: DrawingTool;
  onSelectTool(tool: DrawingTool): void;
  color: string;
  onColorChange(color: string): void;
  /** It leaves the bar's marks free, and on a phone the playback buttons over them. */
  isOverSeekBar: boolean;
}

/** The button that starts and stops drawing, with the tools and colours above it. */
export function DrawingToolsMenu({
  isDrawing,
  onToggleDrawing,
  tool,
  onSelectTool,
  color,
  onColorChange,
  isOverSeekBar,
}: DrawingToolsMenuProps) {
  const [shown, setShown] = useAtom(shownDrawingToolsAtom);
  const closeTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** The browser's colour picker lies outside the page: the pointer leaves the menu to use it. */
  const isPicking = useRef(false);
  useEffect(() => () => clearTimeout(closeTimer.current), []);
  const colourButton = useFallbackFocus<HTMLButtonElement>(shown === "palette");

  const open = () => {
    clearTimeout(closeTimer.current);
    setShown((now) => (now === "nothing" ? "tools" : now));
  };
  const closeSoon = () => {
    clearTimeout(closeTimer.current);
    if (isPicking.current) return;
    closeTimer.current = setTimeout(() => setShown("nothing"), DRAWING_MENU_CLOSE_DELAY_MS);
  };
  const title = isDrawing ? "Stop drawing" : "Start drawing";

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only notes whether the controls inside are in use
    <div
      className="relative"
      onPointerEnter={open}
      onPointerLeave={closeSoon}
      onFocus={open}
      onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && closeSoon()}
    >
      <ToolbarButton
        title={title}
        aria-label={title}
        aria-haspopup="menu"
        aria-expanded={shown !== "nothing"}
        className={isDrawing ? "bg-strong! text-on-strong" : undefined}
        onClick={onToggleDrawing}
      >
        {tool === "text" ? <Type {...ICON} /> : <Pencil {...ICON} />}
      </ToolbarButton>
      {shown !== "nothing" && (
        <div
          className={mergeClassNames(
            "pointer-events-none absolute bottom-full left-1/2 flex -translate-x-1/2 flex-col-reverse items-center gap-2 pb-8 *:press-toolbar",
            isOverSeekBar && "pb-13 max-sm:pb-34",
          )}
        >
          <div role="menu" aria-label="Drawing tools" className="flex gap-1 rounded-lg bg-neutral-1 p-1">
            <DrawingToolButton label="Pen" selected={tool === "pen"} onClick={() => onSelectTool("pen")}>
              <Pencil {...ICON} />
            </DrawingToolButton>
            <DrawingToolButton label="Text" selected={tool === "text"} onClick={() => onSelectTool("text")}>
              <Type {...ICON} />
            </DrawingToolButton>
            <DrawingToolButton
              ref={colourButton}
              label="Colour"
              selected={shown === "palette"}
              onClick={() => setShown(shown === "palette" ? "tools" : "palette")}
            >
              <span className="size-4 rounded-full ring-1 ring-line-field" style={{ background: color }} />
            </DrawingToolButton>
          </div>
          {shown === "palette" && (
            <div className="grid w-34 grid-cols-4 gap-2 rounded-lg bg-neutral-1 p-2">
              {DRAWING_COLOURS.map((hex) => (
                <button
                  key={hex}
                  type="button"
                  aria-label={`Colour ${hex}`}
                  aria-pressed={hex.toUpperCase() === color.toUpperCase()}
                  className="relative size-6 rounded-full ring-1 ring-line-field before:absolute before:-inset-1 aria-pressed:ring-2 aria-pressed:ring-ink"
                  style={{ background: hex }}
                  onClick={() => {
                    onColorChange(hex);
                    setShown("tools");
                  }}
                />
              ))}
              <label className="col-span-4 flex items-center justify-between text-body-sm text-ink-muted">
                Custom
                <input
                  type="color"
                  value={color}
                  className="size-6 cursor-pointer"
                  onChange={(event) => onColorChange(event.target.value)}
                  onClick={() => {
                    isPicking.current = true;
                  }}
                  onBlur={() => {
                    isPicking.current = false;
                  }}
                />
              </label>
            </div>
          )}
        </div>
      )}
    </div>
  );
}

interface DrawingToolButtonProps {
  ref?: Ref<HTMLButtonElement>;
  label: string;
  selected: boolean;
  onClick(): void;
  children: ReactNode;
}

function DrawingToolButton({ selected, ...rest }: DrawingToolButtonProps) {
  return (
    <IconButton
      role="menuitemradio"
      aria-checked={selected}
      size="lg"
      className="aria-checked:bg-selected aria-checked:text-ink"
      {...rest}
    />
  );
}
