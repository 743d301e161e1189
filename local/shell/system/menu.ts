/*
 * Turns menu templates into a tree of items and clicks the one whose labels arrive in a message.
 * createItem and buildFromTemplate call each other, so submenus are built to any depth.
 */
import type { MenuItemConstructorOptions } from "electron";
import { observer } from "../app/observer";
import { BrowserWindow } from "../window/browserWindow";

interface MenuItem extends Omit<MenuItemConstructorOptions, "submenu" | "click"> {
  checked: boolean;
  submenu?: Menu;
  click(): void;
}

function createItem(options: MenuItemConstructorOptions): MenuItem {
  const submenu = Array.isArray(options.submenu) ? Menu.buildFromTemplate(options.submenu) : undefined;
  const item: MenuItem = {
    ...options,
    checked: options.checked ?? false,
    submenu,
    click() {
      // Only an explicit false disables an item; a template that leaves it out gives one that can
      // be clicked.
      if (options.enabled === false) return;
      if (options.type === "checkbox") {
        // The state changes before the handler runs, so the handler of an unchecked box sees it
        // checked.
        item.checked = !item.checked;
        observer.report({ event: "checkboxToggled", label: item.label, checked: item.checked });
      }
      const [window] = BrowserWindow.getAllWindows();
      // Electron's own types of item and window are far wider than what handlers read.
      options.click?.(item as never, window as never, {} as never);
    },
  };
  return item;
}

/** Chromium's window has no menu bar: the menu is kept, and its items can be chosen from outside. */
export class Menu {
  private static applicationMenu: Menu | null = null;
  readonly items: MenuItem[] = [];

  static buildFromTemplate(template: MenuItemConstructorOptions[]): Menu {
    const menu = new Menu();
    menu.items.push(...template.map(createItem));
    return menu;
  }

  static setApplicationMenu(menu: Menu | null): void {
    Menu.applicationMenu = menu;
  }

  static getApplicationMenu(): Menu | null {
    return Menu.applicationMenu;
  }
}

observer.on("chooseMenuItem", ({ labels }) => {
  let menu = Menu.getApplicationMenu() ?? undefined;
  let item: MenuItem | undefined;
  for (const label of labels) {
    // For ["View", "Zoom"] the first round finds View in the application menu, the second Zoom in
    // its submenu. A missing label leaves both variables undefined, so the later rounds find
    // nothing and the warning follows.
    item = menu?.items.find((each) => each.label === label);
    menu = item?.submenu;
  }
  if (item) item.click();
  else console.warn("No such menu item:", labels.join(" > "));
});
