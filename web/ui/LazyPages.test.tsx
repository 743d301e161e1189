// @vitest-environment jsdom
import { setImmediate as nextTurn } from "node:timers/promises";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { lazyPage, PageBoundary } from "./LazyPages";

// React takes the timer when it is loaded. Here only those that wait for nothing are due.
vi.hoisted(() => {
  const { setTimeout } = globalThis;
  globalThis.setTimeout = ((run: () => void, ms = 0) =>
    ms > 0 ? 0 : setTimeout(run)) as unknown as typeof setTimeout;
});

test("a page is shown as soon as it is loaded, however short its fallback was seen", async () => {
  let arrive = (_module: { default: () => string }) => {};
  const Page = lazyPage(() => new Promise((resolve) => (arrive = resolve)));
  const host = document.createElement("div");
  const shows = async (text: string) => {
    for (let turns = 0; host.textContent !== text && turns < 100_000; turns++) await nextTurn();
    expect(host.textContent).toBe(text);
  };
  createRoot(host).render(
    <PageBoundary fallback="loading">
      <Page />
    </PageBoundary>,
  );
  await shows("loading");
  arrive({ default: () => "the page" });
  await shows("the page");
});
