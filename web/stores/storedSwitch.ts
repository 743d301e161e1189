import { browserStorage } from "../platform/browserStorage";
import { onNextUser } from "./formerUser";
import { atom, sharedStore } from "./sharedStore";

/**
 * A switch that this browser remembers until its person signs out, or another one signs in. Its key belongs to those that
 * `formerUser.ts` clears.
 */
export function storedSwitch(key: string, isOnAtFirst: boolean) {
  const stored = browserStorage.read(key);
  const cell = atom(stored === null ? isOnAtFirst : stored === "true");
  onNextUser(() => sharedStore.set(cell, isOnAtFirst));
  return atom(
    (get) => get(cell),
    (_get, set, isOn: boolean) => {
      set(cell, isOn);
      browserStorage.write(key, JSON.stringify(isOn));
    },
  );
}
