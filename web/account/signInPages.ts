import { loadWhenReachable } from "../lib/loadWithRetries";
import type { LoginRoute } from "../platform/routePaths";

type LoadPage = () => Promise<unknown>;

let pages: Readonly<Record<string, LoadPage>> = {};

/** By path. The pages belong to a feature, which only the route table knows. */
export function provideSignInPages(known: Readonly<Record<LoginRoute, LoadPage>>): void {
  pages = known;
}

/** Signing out must also work when the network is gone, and then the page could not be loaded any more. */
export async function preloadSignInPage(path: string): Promise<void> {
  const load = pages[path];
  try {
    if (load) await loadWhenReachable(load);
  } catch {
    // It is loaded again when it is shown.
  }
}
