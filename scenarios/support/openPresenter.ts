import type { Page } from "playwright-core";
import type { Harness } from "./harness";
import { signIn } from "./signIn";

/** The desktop window on the page that presents with the bridge's calls alone. */
export async function openPresenter(
  harness: Harness,
  options: Parameters<Harness["desktop"]>[0] = {},
): Promise<Page> {
  const desktop = await harness.desktop(options);
  const page = await desktop.page();
  harness.watch(page);
  await signIn(harness, page.context(), "iris@example.com");
  await page.goto(`${harness.origin}/scenarios/presenter/index.html`);
  await page.getByRole("heading", { name: "Presenter" }).waitFor();
  return page;
}
