import { errorText } from "../core/errorText";
import type { Logger } from "../core/logging";
import { runCommand } from "../core/runCommand";

const CONSENT_SUBKEY =
  "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\graphicsCaptureProgrammatic";
const NON_PACKAGED_KEY = "graphicscaptureprogrammatic\\nonpackaged";
const VALUE_LINE = /^\s*Value\s+REG_SZ\s+(\w+)/im;

/** By the first value in a query's output. */
export const parseRegValueIsDeny = (output: string): boolean =>
  VALUE_LINE.exec(output)?.[1]?.toLowerCase() === "deny";

/** The first value under the first key that ends so; keys are compared in lower case. */
function isDeniedUnder(output: string, keyEnd: string): boolean {
  let isWanted = false;
  for (const line of output.split(/\r?\n/).map((text) => text.trim())) {
    if (/^HKEY_/i.test(line)) isWanted = line.toLowerCase().endsWith(keyEnd);
    else if (isWanted && VALUE_LINE.test(line)) return parseRegValueIsDeny(line);
  }
  return false;
}

export const parseNonPackagedMasterDenied = (output: string): boolean =>
  isDeniedUnder(output, NON_PACKAGED_KEY);

/** Each program has a key named after its path, with "#" for every backslash. */
export const parseNonPackagedAppDenied = (output: string, exePath: string): boolean =>
  exePath !== "" && isDeniedUnder(output, exePath.replaceAll("\\", "#").toLowerCase());

interface ConsentOptions {
  exePath: string;
  logger: Pick<Logger, "warn">;
  /** Takes the arguments of one registry query. */
  run?(args: string[]): Promise<string>;
}

/** Whether the system's privacy settings let this program capture the screen. What cannot be read denies nothing. */
export async function isWindowsScreenRecordingAllowed({
  exePath,
  logger,
  run = (args) => runCommand("reg", args),
}: ConsentOptions): Promise<boolean> {
  const read = async (...args: string[]): Promise<string> => {
    try {
      return await run(["query", ...args, "/v", "Value"]);
    } catch (error) {
      // There is no such key or value.
      if ((error as { code?: unknown }).code === 1) return "";
      logger.warn("Windows screen-recording consent read failed:", errorText(error));
      return "";
    }
  };
  if (parseRegValueIsDeny(await read(`HKLM\\${CONSENT_SUBKEY}`))) return false;
  if (parseRegValueIsDeny(await read(`HKCU\\${CONSENT_SUBKEY}`))) return false;
  const nonPackaged = await read(`HKCU\\${CONSENT_SUBKEY}\\NonPackaged`, "/s");
  return !parseNonPackagedMasterDenied(nonPackaged) && !parseNonPackagedAppDenied(nonPackaged, exePath);
}
