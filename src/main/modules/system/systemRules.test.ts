import { expect, test, vi } from "vitest";
import { ScreenPermission } from "./screenPermission";
import { bandOf } from "./wifiInfo";
import { isWindowsScreenRecordingAllowed } from "./windowsConsent";

const ROOT = "HKEY_CURRENT_USER\\Software\\ConsentStore\\graphicsCaptureProgrammatic";
const value = (word: string) => `    Value    REG_SZ    ${word}\r\n`;
const nonPackaged = (all: string, own: string, other = "Allow") =>
  [
    `${ROOT}\\NonPackaged\r\n${value(all)}`,
    `${ROOT}\\NonPackaged\\C:#Other#Other.exe\r\n${value(other)}`,
    `${ROOT}\\NonPackaged\\C:#program files#App#App.exe\r\n${value(own)}`,
  ].join("\r\n");

test.each<[rule: string, machine: string, user: string, programs: string, allowed: boolean]>([
  ["the machine's denial wins", value("Deny"), value("Allow"), nonPackaged("Allow", "Allow"), false],
  ["the user's denial", value("Allow"), value("deny"), "", false],
  ["the denial for all programs", "", "", nonPackaged("Deny", "Allow"), false],
  ["the denial for this program", "", "", nonPackaged("Allow", "Deny"), false],
  ["another program's denial means nothing", "", "", nonPackaged("Allow", "Allow", "Deny"), true],
  ["nothing written down", "", "", "", true],
])("Windows consent: %s", async (_rule, machine, user, programs, allowed) => {
  const warn = vi.fn();
  const run = async ([, key = ""]: string[]) => {
    const output = key.endsWith("NonPackaged") ? programs : key.startsWith("HKLM") ? machine : user;
    if (!output) throw Object.assign(new Error("no such key"), { code: 1 });
    return output;
  };
  const exePath = "C:\\Program Files\\App\\App.exe";
  expect(await isWindowsScreenRecordingAllowed({ exePath, logger: { warn }, run })).toBe(allowed);
  expect(warn).not.toHaveBeenCalled();
});

test.each<[NodeJS.Platform, boolean, object]>([
  ["darwin", false, { granted: false, status: "denied" }],
  ["win32", true, { granted: true, status: "granted" }],
  ["linux", true, { granted: false }],
])("permission on %s", async (platform, check, request) => {
  const permission = new ScreenPermission({
    platform,
    mediaAccessStatus: () => "denied",
    isAllowedByWindows: async () => true,
    listScreens: async () => [],
    open: async () => {},
  });
  expect(await permission.handleCheckScreenPermission()).toBe(check);
  expect(await permission.handleRequestScreenPermission()).toEqual(request);
});

test.each([
  [2437, 40, "2.4GHz"],
  [5180, null, "5GHz"],
  [6135, 1, null],
  [null, 6, "2.4GHz"],
  [null, 165, "5GHz"],
  [null, 20, null],
])("Wi-Fi on %s MHz, channel %s", (frequency, channel, band) => {
  expect(bandOf(frequency, channel)).toBe(band);
});
