import type { Page } from "playwright-core";
import { signIn } from "./signIn";
import type { Stage } from "./stage";

/** The desktop window on the page that presents with the bridge's calls alone. */
export async function openPresenter(
  stage: Stage,
  options: Parameters<Stage["desktop"]>[0] = {},
): Promise<Page> {
  const desktop = await stage.desktop(options);
  const page = await desktop.page();
  stage.watch(page);
  await signIn(stage, page.context(), "iris@example.com");
  await page.goto(`${stage.origin}/scenarios/presenter/index.html`);
  await page.getByRole("heading", { name: "Presenter" }).waitFor();
  return page;
}
