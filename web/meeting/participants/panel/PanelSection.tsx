import type { ReactNode } from "react";
import { Button } from "../../../ui/Button";
import { Spinner } from "../../../ui/Spinner";

interface PanelSectionProps {
  title: string;
  count: number;
  /** While there are more than the ones shown. */
  onLoadMore?: () => void;
  isLoading?: boolean;
  children: ReactNode;
}

export function PanelSection({ title, count, onLoadMore, isLoading = false, children }: PanelSectionProps) {
  return (
    <section className="pb-2">
      <h3 className="px-1.5 pt-1 pb-0.5 text-overline text-ink-muted uppercase">{`${title} (${count})`}</h3>
      <ul>{children}</ul>
      {onLoadMore && (
        // Never disabled: the keyboard's focus would be lost with every page.
        <Button
          variant="ghost"
          size="sm"
          aria-disabled={isLoading}
          onClick={() => !isLoading && onLoadMore()}
          className="mt-1 w-full text-ink-muted"
        >
          {isLoading && <Spinner size={16} aria-hidden />}
          Load more
        </Button>
      )}
    </section>
  );
}
