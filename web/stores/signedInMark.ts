import { browserStorage } from "../platform/browserStorage";

const KEY = "tessavon-signed-in";

/**
 * Somebody has signed in in this browser and not signed out. Their session counts as there until the service has
 * denied it several times; everybody else gets the sign-in page at once.
 */
export const signedInMark = {
  set: (): void => browserStorage.write(KEY, "true"),
  remove: (): void => browserStorage.write(KEY, null),
  isSet: (): boolean => browserStorage.read(KEY) !== null,
  /** Calls back when somebody signs in in another tab. Returns the unsubscribe function. */
  onSetElsewhere(listener: () => void): () => void {
    const onStorage = ({ key, newValue }: StorageEvent) => {
      if (key === KEY && newValue !== null) listener();
    };
    window.addEventListener("storage", onStorage);
    return () => window.removeEventListener("storage", onStorage);
  },
};
