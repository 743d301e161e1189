import useEmblaCarousel, { type UseEmblaCarouselType } from "embla-carousel-react";
import { ChevronLeft, ChevronRight } from "lucide-react";
import {
  type ComponentProps,
  createContext,
  type KeyboardEvent,
  useContext,
  useEffect,
  useState,
} from "react";
import { IconButton } from "./IconButton";
import { mergeClassNames } from "./mergeClassNames";

type CarouselHandle = UseEmblaCarouselType[1];

const CarouselContext = createContext<{
  isVertical: boolean;
  viewportRef: UseEmblaCarouselType[0];
  api: CarouselHandle;
  canScroll: { previous: boolean; next: boolean };
} | null>(null);

function useCarousel() {
  const carousel = useContext(CarouselContext);
  if (!carousel) throw new Error("useCarousel must be used within a <Carousel />");
  return carousel;
}

interface CarouselProps extends ComponentProps<"section"> {
  label: string;
  orientation?: "horizontal" | "vertical";
  options?: Parameters<typeof useEmblaCarousel>[0];
  plugins?: Parameters<typeof useEmblaCarousel>[1];
  /** Is given the library's handle. */
  onHandle?: (api: NonNullable<CarouselHandle>) => void;
}

/** A row of slides that scrolls by dragging, by its arrows and by the arrow keys. */
export function Carousel({
  label,
  orientation = "horizontal",
  options,
  plugins,
  onHandle,
  className,
  ...rest
}: CarouselProps) {
  const isVertical = orientation === "vertical";
  const [viewportRef, api] = useEmblaCarousel({ ...options, axis: isVertical ? "y" : "x" }, plugins);
  const [canScroll, setCanScroll] = useState({ previous: false, next: false });
  useEffect(() => {
    if (!api) return;
    const read = () => setCanScroll({ previous: api.canScrollPrev(), next: api.canScrollNext() });
    read();
    api.on("reInit", read).on("select", read);
    return () => void api.off("reInit", read).off("select", read);
  }, [api]);

  useEffect(() => {
    if (api) onHandle?.(api);
  }, [api, onHandle]);

  const scrollByKey = (event: KeyboardEvent) => {
    if (event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
    // React also passes on the keys of a dialog that a tile has opened.
    if (!event.currentTarget.contains(event.target as Node)) return;
    event.preventDefault();
    event.stopPropagation();
    if (event.key === "ArrowLeft") api?.scrollPrev();
    else api?.scrollNext();
  };

  return (
    <CarouselContext value={{ isVertical, viewportRef, api, canScroll }}>
      <section
        aria-label={label}
        aria-roledescription="carousel"
        className={mergeClassNames("flex min-w-0 items-center gap-2", isVertical && "flex-col", className)}
        onKeyDownCapture={scrollByKey}
        {...rest}
      />
    </CarouselContext>
  );
}

export function CarouselContent({ className, ...rest }: ComponentProps<"div">) {
  const { isVertical, viewportRef } = useCarousel();
  return (
    <div ref={viewportRef} className="min-w-0 overflow-hidden">
      <div
        className={mergeClassNames("flex", isVertical ? "touch-pan-x flex-col" : "touch-pan-y", className)}
        {...rest}
      />
    </div>
  );
}

export function CarouselItem({ className, ...rest }: ComponentProps<"div">) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a slide is no set of form fields
    <div
      role="group"
      aria-roledescription="slide"
      className={mergeClassNames("shrink-0 p-1", className)}
      {...rest}
    />
  );
}

interface ArrowProps {
  onClick?: () => void;
}

function CarouselArrow({ way, onClick }: ArrowProps & { way: "previous" | "next" }) {
  const { api, canScroll } = useCarousel();
  const isNext = way === "next";
  const scroll = () => {
    onClick?.();
    if (isNext) api?.scrollNext();
    else api?.scrollPrev();
  };
  return (
    <IconButton label={isNext ? "Next slide" : "Previous slide"} disabled={!canScroll[way]} onClick={scroll}>
      {isNext ? <ChevronRight size={20} /> : <ChevronLeft size={20} />}
    </IconButton>
  );
}

export const CarouselPrevious = (props: ArrowProps) => <CarouselArrow way="previous" {...props} />;
export const CarouselNext = (props: ArrowProps) => <CarouselArrow way="next" {...props} />;
