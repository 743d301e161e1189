import { readFileSync, watchFile } from "node:fs";
import type { BlockedProcessState } from "../../src/shared/desktopApi";

interface Switches {
  /** Whether the editing program's output can be picked. */
  premiere?: boolean | "fails";
  /** Names of running programs that forbid capture. */
  blocked?: string[];
}

const LOOK_EVERY_MS = 250;

/** What this machine does not have and a scenario wants: read from the JSON file `ENGINE_SWITCHES`, now and after each change. */
export function watchSwitches(
  onBlockedChange: (state: BlockedProcessState) => void,
  onPremiereClosed: () => void,
) {
  const file = process.env.ENGINE_SWITCHES;
  const read = (): Switches => {
    try {
      return file ? JSON.parse(readFileSync(file, "utf8")) : {};
    } catch {
      return {};
    }
  };
  const blocked = (): BlockedProcessState => {
    const matches = (read().blocked ?? []).map((name) => ({ name }));
    return { hasBlockedProcess: matches.length > 0, matches };
  };
  const premiere = () => Boolean(read().premiere);
  if (file) {
    let last = JSON.stringify(blocked());
    watchFile(file, { interval: LOOK_EVERY_MS, persistent: false }, () => {
      if (!premiere()) onPremiereClosed();
      const state = blocked();
      if (JSON.stringify(state) === last) return;
      last = JSON.stringify(state);
      onBlockedChange(state);
    });
  }
  const reachPremiere = () => {
    if (read().premiere === "fails") throw new Error("The editing program does not respond");
    return premiere();
  };
  return { blocked, premiere, reachPremiere };
}
