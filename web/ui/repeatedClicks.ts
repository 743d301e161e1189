import type { MouseEvent } from "react";

type ClickHandler = (event: MouseEvent<HTMLButtonElement>) => void;

/*
 * For controls that go away or change with their click. Browsers count the clicks on one spot, also when something else
 * has taken its place.
 */

/** Where a repeated click would do harm: it would show viewers the next film, or cancel what the first one has begun. */
export const onFirstClick =
  (handle: ClickHandler): ClickHandler =>
  (event) => {
    if (event.detail < 2) handle(event);
  };

/** Takes a double-click once. Whoever goes on clicking means it, as to clear a list. */
export const exceptSecondClick =
  (handle: ClickHandler): ClickHandler =>
  (event) => {
    if (event.detail !== 2) handle(event);
  };
