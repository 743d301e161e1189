// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";
import type { DamBrowseItem, DamPage } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { sharedStore } from "../../../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../../../stores/workspaceState";
import { damAuthFailedAtomFamily, damSessionActions } from "../../../streaming/store/damSessions";
import { DamNavigation, forgetNavigation } from "./DamNavigation";

const folder = (id: string): DamBrowseItem => ({ id, name: `The ${id}`, type: "folder" });
const page = (ids: string, next: string | null = null): DamPage => ({
  data: ids.split(" ").map(folder),
  next,
});
const refusal = testRefusal;

let browser: DamNavigation;
const shown = () => {
  const { place, items, phase } = sharedStore.get(browser.listing);
  return [
    phase,
    place.breadcrumbs.map(({ label }) => label).join(" > "),
    items.map(({ id }) => id).join(" "),
  ];
};
/** Holds back the next listing of a folder; resolves once it was asked for. */
const holdFolder = () =>
  new Promise<(answer: DamPage) => void>((asked) => {
    vi.spyOn(damApi, "listFolderChildren").mockImplementationOnce(() => new Promise(asked));
  });

beforeEach(async () => {
  localStorage.clear();
  damSessionActions.setAuthFailed("box", false);
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(damApi, "listAccounts").mockResolvedValue(page("account"));
  vi.spyOn(damApi, "listWorkspaces").mockResolvedValue(page("workspace"));
  vi.spyOn(damApi, "listProjects").mockResolvedValue({
    data: [{ id: "project", name: "Film", rootFolderId: "root" }],
    next: null,
  });
  vi.spyOn(damApi, "listFolderChildren").mockImplementation(async (_damType, _account, id, after) =>
    after ? page(`${id}-${after}`, after === "2" ? "3" : null) : page(`${id}-1`, "2"),
  );
  browser = new DamNavigation("box");
  await browser.start();
  for (const item of [folder("account"), folder("workspace")]) await browser.navigateToItem(item);
  await browser.navigateToItem({ id: "project", name: "Film", rootFolderId: "root" });
});

it("drops the listing of a folder that was left, also for the pages of a search", async () => {
  const slow = holdFolder();
  const left = browser.navigateToItem(folder("slow"));
  const answer = await slow;
  await browser.navigateToItem(folder("next"));
  answer(page("wrong"));
  await left;
  expect(shown()).toEqual([
    "ready",
    "Files > The account > The workspace > Film > The slow > The next",
    "next-1",
  ]);

  const slowPage = holdFolder();
  const search = browser.loadAllPages();
  const answerPage = await slowPage;
  await browser.navigateToBreadcrumb(3);
  answerPage(page("wrong"));
  await search;
  expect(shown()).toEqual(["ready", "Files > The account > The workspace > Film", "root-1"]);
});

it("lists every page once, though scrolling asked for the next one already", async () => {
  await Promise.all([browser.loadMore(), browser.loadMore(), browser.loadAllPages()]);
  expect(shown()[2]).toBe("root-1 root-2 root-3");
});

it("lists an item once that two pages name, and ends where a cursor leads to itself", async () => {
  vi.spyOn(damApi, "listFolderChildren")
    .mockResolvedValueOnce(page("a b", "2"))
    .mockResolvedValueOnce(page("b c", "3"))
    .mockResolvedValueOnce(page("d", "3"))
    .mockRejectedValue(new Error("asked again"));
  await browser.reload();
  await browser.loadAllPages();
  expect(shown()[2]).toBe("a b c d");
  expect(sharedStore.get(browser.listing).next).toBeNull();
});

it("finds its place again, and starts anew where that is gone", async () => {
  await browser.navigateToItem(folder("shots"));
  browser = new DamNavigation("box");
  await browser.start();
  expect(shown()[2]).toBe("shots-1");

  vi.spyOn(damApi, "listFolderChildren").mockRejectedValue(refusal(404));
  browser = new DamNavigation("box");
  await browser.start();
  expect(shown()).toEqual(["ready", "Files", "account"]);
  expect(localStorage.length).toBe(0);
});

it("keeps a place for each workspace, until the provider's session ends", async () => {
  const placeIn = (slug: string) => {
    sharedStore.set(currentWorkspaceSlugAtom, slug);
    browser = new DamNavigation("box");
    return shown()[1];
  };
  placeIn("acme");
  await browser.start();
  await browser.navigateToItem(folder("account"));
  expect([placeIn("bolt"), placeIn("acme")]).toEqual(["Files", "Files > The account"]);
  placeIn("bolt");
  forgetNavigation("box");
  expect(placeIn("acme")).toBe("Files");
  sharedStore.set(currentWorkspaceSlugAtom, null);
});

it("lists its place again when it is closed and started while that loads", async () => {
  browser = new DamNavigation("box");
  const first = browser.start();
  browser.close();
  await Promise.all([first, browser.start()]);
  expect(shown()[2]).toBe("root-1");
});

it("goes back level by level, up to the root", async () => {
  for (const place of ["Files > The account > The workspace", "Files > The account", "Files", "Files"]) {
    await browser.navigateToParent();
    expect(shown()[1]).toBe(place);
  }
});

it("asks for no folder of a project without one", async () => {
  await browser.navigateToBreadcrumb(2);
  vi.mocked(damApi.listFolderChildren).mockClear();
  await browser.navigateToItem({ id: "empty", name: "Empty" });
  expect(shown()).toEqual(["ready", "Files > The account > The workspace > Empty", ""]);
  expect(damApi.listFolderChildren).not.toHaveBeenCalled();
});

it("tells an expired session from a failure, and from a service that is away for a moment", async () => {
  const list = vi.spyOn(damApi, "listFolderChildren");
  const expired = refusal(401, {}, {}, { headers: { "x-dam-type": "box" } });
  const outcomes: unknown[] = [];
  vi.useFakeTimers();
  for (const error of [refusal(503), refusal(400), expired]) {
    list.mockRejectedValueOnce(error);
    const opened = browser.navigateToItem(folder("shots"));
    await vi.advanceTimersByTimeAsync(1_000);
    await opened;
    outcomes.push([shown()[0], sharedStore.get(damAuthFailedAtomFamily("box"))]);
  }
  vi.useRealTimers();
  expect(outcomes).toEqual([
    ["ready", false],
    ["failed", false],
    ["failed", true],
  ]);
});

it("asks no more for a search's pages once its folder was left", async () => {
  vi.useFakeTimers();
  const list = vi.spyOn(damApi, "listFolderChildren").mockClear().mockRejectedValue(refusal(502));
  const search = browser.loadAllPages();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(list).toHaveBeenCalledTimes(2);
  await browser.navigateToBreadcrumb(0);
  await search;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(list).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

it("shows a folder that was listed before at once, with all its pages, and reads it anew behind that", async () => {
  await browser.loadMore();
  await browser.navigateToItem(folder("shots"));
  const answer = holdFolder();
  const back = browser.navigateToBreadcrumb(3);
  expect(shown()[2]).toBe("root-1 root-2");
  (await answer)(page("new", "2"));
  await back;
  expect(shown()[2]).toBe("new root-2");
});

it("keeps what it knows of a folder while the provider is away, but not of one that is gone", async () => {
  vi.mocked(damApi.listFolderChildren).mockRejectedValue(refusal(404));
  await browser.start();
  expect(shown()).toEqual(["ready", "Files", "account"]);

  vi.useFakeTimers();
  vi.mocked(damApi.listAccounts).mockRejectedValue(refusal(503));
  await Promise.all([browser.start(), vi.runAllTimersAsync()]);
  vi.useRealTimers();
  expect(shown()).toEqual(["ready", "Files", "account"]);
});

it("renews a token that has ended, and asks again", async () => {
  const refresh = vi.spyOn(damApi, "refreshToken").mockResolvedValue({ success: true } as never);
  vi.mocked(damApi.listFolderChildren).mockRejectedValueOnce(
    refusal(401, {}, {}, { headers: { "x-dam-type": "box" } }),
  );
  await browser.navigateToItem(folder("shots"));
  expect(shown()[2]).toBe("shots-1");
  expect(refresh).toHaveBeenCalledOnce();
});
