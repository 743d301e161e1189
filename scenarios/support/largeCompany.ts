import type { Page } from "playwright-core";

/** Collects how long the page takes from each key or click to the next picture. Returns the longest, in ms. */
export async function measureResponses(page: Page): Promise<() => Promise<number>> {
  const durations = await page.evaluateHandle(() => {
    const seen: number[] = [];
    const isInput = ({ name }: PerformanceEntry) => ["keydown", "keyup", "click"].includes(name);
    new PerformanceObserver((list) => {
      seen.push(...list.getEntries().flatMap((entry) => (isInput(entry) ? [entry.duration] : [])));
    }).observe({ type: "event", durationThreshold: 16 } as PerformanceObserverInit);
    return seen;
  });
  return async () => Math.max(0, ...(await durations.jsonValue()));
}

interface MemberList {
  members: { userId: string; name?: string | null; email: string; role: string }[];
}

/** Lets the workspace's list hold this many members, each like the last real one. */
export async function fillWorkspace(page: Page, count: number): Promise<void> {
  await page.route(/\/workspaces\/[^/]+\/members$/, async (route) => {
    const response = await route.fetch();
    const list = (await response.json()) as MemberList;
    const pattern = list.members.findLast(({ role }) => role !== "owner");
    const colleagues = Array.from({ length: count - list.members.length }, (_, index) => ({
      ...pattern,
      userId: `colleague-${index}`,
      name: `Colleague ${index}`,
      email: `colleague-${index}@northlight.example`,
    }));
    await route.fulfill({ response, json: { ...list, members: [...list.members, ...colleagues] } });
  });
}

/** Lets each folder of a cloud provider hold this many films, 100 to a page. */
export async function fillFolders(page: Page, count: number): Promise<void> {
  await page.route(/\/dam\/folders\/.*\/children/, async (route) => {
    const cursor = /[?&]after=films-(\d+)/.exec(route.request().url())?.[1];
    const response = await route.fetch(
      cursor
        ? {
            url: route
              .request()
              .url()
              .replace(/([?&])after=[^&]*/, "$1"),
          }
        : {},
    );
    const page = (await response.json()) as { data: { type: string }[] };
    const first = Number(cursor ?? 0);
    const pattern = page.data.find(({ type }) => type === "file");
    const data = Array.from({ length: 100 }, (_, index) => ({
      ...pattern,
      id: `film-${first + index}`,
      name: `Film ${first + index}.mp4`,
    }));
    const next = first + 100 < count ? `films-${first + 100}` : null;
    await route.fulfill({ response, json: { ...page, data, next } });
  });
}
