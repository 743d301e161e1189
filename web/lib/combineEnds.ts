/** Returns one function that calls them all, in this order. */
export const combineEnds =
  (...ends: readonly (() => unknown)[]) =>
  (): void => {
    for (const end of ends) end();
  };
