import { expect, it } from "vitest";
import type { SourcePickerEntry } from "../../../src/shared/desktopApi";
import { capturableWindows, groupWindowsByApp, windowNumberOf } from "./capturableWindows";

const entry = (id: string, name: string, appName: string | null): SourcePickerEntry => ({
  id,
  name,
  appName,
  thumbnail: null,
  display_id: "",
  appIcon: appName && `data:image/png;base64,${appName}`,
});

it("groups windows by application, in the order in which they are listed", () => {
  const windows = capturableWindows([
    entry("screen:0:0", "Entire screen", null),
    entry("window:1234:0", "Reel 4", "Resolver"),
    entry("window:77", "xterm", null),
    entry("window:1235:0", "Reel 5", "Resolver"),
  ]);
  expect(windows.map(windowNumberOf)).toEqual([1234, 77, 1235]);
  const groups = groupWindowsByApp(windows);
  expect(groups.map(({ appName, windows: { length } }) => [appName, length])).toEqual([
    ["Resolver", 2],
    ["xterm", 1],
  ]);
});
