import { createRequire } from "node:module";
import type axe from "axe-core";
import type { Page } from "playwright-core";
import { assert } from "./expect";

const axePath = createRequire(import.meta.url).resolve("axe-core/axe.min.js");

/**
 * Fails on what keeps somebody from using the page: findings of the grades serious and critical.
 * While a menu is open, look only within that: the page behind it is hidden and cannot take the focus.
 */
export async function checkAccessibility(page: Page, what: string, within = "body"): Promise<void> {
  const loaded = await page.evaluate(() => "axe" in window);
  if (!loaded) await page.addScriptTag({ path: axePath });
  // Colours that are still fading in would be measured too pale.
  await page.evaluate(() =>
    Promise.allSettled(
      document
        .getAnimations()
        .filter((animation) => Number(animation.effect?.getComputedTiming().endTime) < 1000)
        .map((animation) => animation.finished),
    ),
  );
  const { violations } = await page.evaluate(
    (selector) => (window as unknown as { axe: typeof axe }).axe.run(selector),
    within,
  );
  const serious = violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .map((finding) => ({
      ...finding,
      nodes: finding.nodes.filter(({ html }) => !isEmptySelect(finding.id, html)),
    }))
    .filter(({ nodes }) => nodes.length > 0);
  const lines = serious.flatMap(({ id, help, nodes }) => [
    `${id}: ${help}`,
    ...nodes.slice(0, 4).map((node) => `    ${node.html.slice(0, 200)} ${node.failureSummary ?? ""}`),
  ]);
  assert.equal(lines.length, 0, `${what} is hard to use for some people:\n  ${lines.join("\n  ")}`);
}

/** What a select shows before a choice is its value, not its label, and need not be in its name. */
function isEmptySelect(finding: string, html: string): boolean {
  return finding === "label-content-name-mismatch" && html.includes('aria-haspopup="menu"');
}
