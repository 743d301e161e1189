export interface PageNavigation {
  isSameDocument?: boolean;
  isMainFrame?: boolean;
}

/** Whether a navigation takes away the page's open picker: not a route change, nor an embedded frame's. */
export function navigationCancelsPicker(details?: PageNavigation): boolean {
  return !(details?.isSameDocument === true || details?.isMainFrame === false);
}
