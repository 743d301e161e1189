export type SignInPages = Readonly<Record<string, () => Promise<unknown>>>;

let pages: SignInPages = {};

/** By path. The pages belong to a feature, which only the route table knows. */
export function provideSignInPages(known: SignInPages): void {
  pages = known;
}

/** Signing out must also work when the network is gone, and then the page could not be loaded any more. */
export async function preloadSignInPage(path: string): Promise<void> {
  try {
    await pages[path]?.();
  } catch {
    // It is asked for again when it is shown.
  }
}
