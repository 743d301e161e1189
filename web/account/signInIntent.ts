import { tabStorage } from "../platform/browserStorage";

const KEY = "sign-in-wanted";

/** A guest asked for an account: the sign-in page, which may already be on its way, must not make them a guest again. */
export const signInIntent = {
  note: () => tabStorage.write(KEY, "true"),
  isNoted: () => tabStorage.read(KEY) !== null,
  forget: () => tabStorage.write(KEY, null),
};
