import type { MenuItemConstructorOptions } from "electron";

export interface MenuCommands {
  checkForUpdates(): void;
  rollBack(): void;
  automaticBackground: boolean;
  setAutomaticBackground(on: boolean): void;
}

const separator: MenuItemConstructorOptions = { type: "separator" };

const editMenu: MenuItemConstructorOptions = {
  label: "Edit",
  submenu: [
    { label: "Undo", role: "undo" },
    { label: "Redo", role: "redo" },
    separator,
    { label: "Cut", role: "cut" },
    { label: "Copy", role: "copy" },
    { label: "Paste", role: "paste" },
    { label: "Select All", role: "selectAll" },
  ],
};

/** Outside macOS only Edit, whose shortcuts the page needs. Without commands the update items are disabled. */
export function menuTemplate(
  platform: NodeJS.Platform,
  appName: string,
  reload: (options: { isForced: boolean }) => void,
  commands?: MenuCommands,
): MenuItemConstructorOptions[] {
  if (platform !== "darwin") return [editMenu];
  const enabled = commands !== undefined;
  return [
    {
      label: appName,
      submenu: [
        { label: `About ${appName}`, role: "about" },
        separator,
        { label: "Check for Updates...", enabled, click: () => commands?.checkForUpdates() },
        { label: "Rollback to Previous Version...", enabled, click: () => commands?.rollBack() },
        {
          label: "Automatic Background Updates",
          type: "checkbox",
          enabled,
          checked: commands?.automaticBackground ?? false,
          click: ({ checked }) => commands?.setAutomaticBackground(checked),
        },
        separator,
        { label: "Services", role: "services" },
        separator,
        { label: `Hide ${appName}`, role: "hide" },
        { label: "Hide Others", role: "hideOthers" },
        { label: "Show All", role: "unhide" },
        separator,
        { label: `Quit ${appName}`, role: "quit" },
      ],
    },
    editMenu,
    {
      label: "View",
      submenu: [
        // Not the roles: their shortcuts mean something else in editing programs, and they reload without a question.
        { label: "Reload", click: () => reload({ isForced: false }) },
        { label: "Force Reload", click: () => reload({ isForced: true }) },
        { role: "toggleDevTools" },
      ],
    },
  ];
}
