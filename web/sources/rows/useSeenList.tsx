import { type ReactNode, useState } from "react";
import { Button } from "../../ui/Button";

/**
 * For a list of films that viewers see with the rest of the screen: it names other clients' films, and shows them only on
 * request. Returns whether it does, and what stands above it.
 */
export function useSeenList(isSeen: boolean, hasFilms: boolean): { isListed: boolean; request: ReactNode } {
  const [isRequested, setRequested] = useState(false);
  if (isRequested && !isSeen) setRequested(false);
  const request = isSeen && hasFilms && (
    <div className="flex items-center justify-between gap-2 px-1.5 py-1">
      <p className="text-body-sm text-ink-muted">Viewers may see this list.</p>
      <Button
        variant="outline"
        size="sm"
        aria-expanded={isRequested}
        onClick={() => setRequested(!isRequested)}
      >
        {isRequested ? "Hide films" : "Show films"}
      </Button>
    </div>
  );
  return { isListed: !isSeen || isRequested, request };
}
