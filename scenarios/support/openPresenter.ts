import type { Page } from "playwright-core";
import { signIn } from "./signIn";
import type { Stage } from "./stage";

/** The desktop window on the page that presents with the bridge's calls alone. */
export async function openPresenter(stage: Stage, email = "iris@example.com"): Promise<Page> {
  const desktop = await stage.desktop();
  const page = await desktop.page();
  stage.watch(page);
  await signIn(stage, page.context(), email);
  await page.goto(`${stage.origin}/scenarios/presenter/index.html`);
  await page.getByRole("heading", { name: "Presenter" }).waitFor();
  return page;
}
