import { type ReactNode, useState } from "react";
import { Button } from "../../ui/Button";
import { releaseFocusInClient } from "../../ui/heldSpace";
import { useKeptFact } from "../../ui/keptPlaces";

/**
 * For a list of films that viewers see with the rest of the screen: it names other clients' films, and shows them only on
 * request. Returns whether it does, and what stands above it.
 */
export function useSeenList(
  isSeenNow: boolean,
  hasFilms: boolean,
  isPointedAt: boolean,
): { isListed: boolean; request: ReactNode } {
  // What comes back, or moves up, would do so under the pointer, and its next press would show another film.
  const isSeen = useKeptFact(isSeenNow, isPointedAt && !isSeenNow);
  const [isRequested, setRequested] = useState(false);
  if (isRequested && !isSeen) setRequested(false);
  const request = isSeen && hasFilms && (
    <div className="flex items-center justify-between gap-2 px-1.5 py-1">
      <p className="text-body-sm text-ink-muted">Viewers may see this list.</p>
      <Button
        variant="outline"
        size="sm"
        aria-expanded={isRequested}
        onClick={(event) => {
          releaseFocusInClient(event);
          setRequested(!isRequested);
        }}
      >
        {isRequested ? "Hide films" : "Show films"}
      </Button>
    </div>
  );
  return { isListed: !isSeen || isRequested, request };
}
