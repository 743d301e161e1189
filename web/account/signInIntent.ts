import { tabStorage } from "../platform/browserStorage";

const KEY = "sign-in-wanted";

/** Notes that a guest asked for an account, so that the sign-in page doesn't make them a guest again. */
export const signInIntent = {
  note: () => tabStorage.write(KEY, "true"),
  isNoted: () => tabStorage.read(KEY) !== null,
  forget: () => tabStorage.write(KEY, null),
};
