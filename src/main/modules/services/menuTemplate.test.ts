import type { MenuItemConstructorOptions } from "electron";
import { expect, test, vi } from "vitest";
import { menuTemplate } from "./menuTemplate";

const itemsOf = (menu: MenuItemConstructorOptions | undefined) =>
  menu?.submenu as MenuItemConstructorOptions[];
const updateItems = (menus: MenuItemConstructorOptions[]) =>
  itemsOf(menus[0]).filter(({ label }) => /Update|Rollback/.test(label ?? ""));

const reload = vi.fn();

test("outside macOS the clipboard shortcuts stay", () => {
  const menus = menuTemplate("win32", "Quorvane", reload);
  expect(menus.map(({ label }) => label)).toEqual(["Edit"]);
  expect(itemsOf(menus[0]).map(({ role }) => role)).toEqual(expect.arrayContaining(["copy", "paste"]));
});

test("on macOS the update items work only where there are updates", () => {
  const commands = {
    checkForUpdates: () => {},
    rollBack: () => {},
    automaticBackground: true,
    setAutomaticBackground: () => {},
  };
  const enabled = (menus: MenuItemConstructorOptions[]) => updateItems(menus).map((item) => item.enabled);
  expect(enabled(menuTemplate("darwin", "Quorvane", reload))).toEqual([false, false, false]);
  const menus = menuTemplate("darwin", "Quorvane", reload, commands);
  expect(enabled(menus)).toEqual([true, true, true]);
  expect(updateItems(menus).at(-1)?.checked).toBe(true);
  expect(menus.map(({ label }) => label)).toEqual(["Quorvane", "Edit", "View"]);
});

test("a reload has no shortcut, which an editor could press by mistake, and is asked for", () => {
  const [plain, forced] = itemsOf(menuTemplate("darwin", "Quorvane", reload).at(-1));
  for (const item of [plain, forced]) {
    expect([item?.role, item?.accelerator]).toEqual([undefined, undefined]);
    item?.click?.({} as never, undefined, {} as never);
  }
  expect(reload.mock.calls).toEqual([[{ isForced: false }], [{ isForced: true }]]);
});
