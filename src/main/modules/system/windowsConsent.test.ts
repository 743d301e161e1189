import { expect, test, vi } from "vitest";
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
