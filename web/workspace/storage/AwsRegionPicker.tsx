import { Check, ChevronDown } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { Accordion, AccordionContent, AccordionItem, AccordionTrigger } from "../../ui/Accordion";
import { Button } from "../../ui/Button";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/Popover";
import { AWS_REGION_GROUPS } from "./awsRegions";

const GROUPS = Object.entries(AWS_REGION_GROUPS);
const WHEEL_LINE_PX = 16;

/** The list scrolls by itself, and the dialog around it never hears of the wheel. */
function scrollByWheel(list: HTMLElement | null) {
  if (!list) return;
  const listening = new AbortController();
  const scroll = (event: WheelEvent) => {
    if (event.ctrlKey) return; // Zooms the page.
    event.preventDefault();
    event.stopPropagation();
    const unitsPx = [1, WHEEL_LINE_PX, list.clientHeight];
    list.scrollTop += event.deltaY * (unitsPx[event.deltaMode] ?? 1);
  };
  // Not by React, whose handler for the wheel can't take the browser's own scrolling away.
  list.addEventListener("wheel", scroll, { passive: false, signal: listening.signal });
  return () => listening.abort();
}

interface AwsRegionPickerProps extends Omit<ComponentProps<"button">, "value" | "onChange"> {
  /** A region code, or "" for none. */
  value: string;
  onChange: (code: string) => void;
}

export function AwsRegionPicker({ value, onChange, ...trigger }: AwsRegionPickerProps) {
  const [isOpen, setOpen] = useState(false);
  const [chosenGroup, chosenRegions] = GROUPS.find(([, regions]) => value in regions) ?? GROUPS[0] ?? [];
  const chosen = [value, chosenRegions?.[value]].filter(Boolean).join(" · ");

  function choose(code: string) {
    onChange(code);
    setOpen(false);
  }

  return (
    // Modal, or the surrounding dialog's scroll lock would swallow the touch events of the list.
    <Popover modal open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild {...trigger}>
        <Button variant="outline" className="h-[42px] w-full justify-between bg-field px-3 font-normal">
          <span className={`truncate ${chosen ? "" : "text-ink-muted"}`}>{chosen || "Select region"}</span>
          <ChevronDown size={16} className="text-ink-muted" />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        ref={scrollByWheel}
        aria-label="Regions"
        align="start"
        className="max-h-[min(300px,var(--radix-popover-content-available-height))] w-(--radix-popover-trigger-width) overflow-y-auto p-1"
      >
        <Accordion type="multiple" defaultValue={chosenGroup ? [chosenGroup] : []}>
          {GROUPS.map(([group, regions]) => (
            <AccordionItem key={group} value={group} className="last:border-0">
              <AccordionTrigger className="px-2 py-2 -outline-offset-2 hover:no-underline">
                {group}
              </AccordionTrigger>
              <AccordionContent className="pb-1">
                {Object.entries(regions).map(([code, name]) => (
                  <button
                    key={code}
                    type="button"
                    aria-pressed={code === value}
                    onClick={() => choose(code)}
                    className="flex h-8 w-full items-center gap-2 rounded-md px-2 text-left -outline-offset-2 hover:bg-hover"
                  >
                    <span className="w-4 shrink-0 text-ink">{code === value && <Check size={14} />}</span>
                    <span className="w-26 shrink-0 text-ink">{code}</span>{" "}
                    <span className="truncate">{name}</span>
                  </button>
                ))}
              </AccordionContent>
            </AccordionItem>
          ))}
        </Accordion>
      </PopoverContent>
    </Popover>
  );
}
