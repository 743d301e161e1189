/*
 * A token stored under one id is read back after that id signs in again, while a different id gets
 * undefined.
 */
import { expect, it } from "vitest";
import { userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { getDamSessionToken, setDamSessionToken } from "./damSession";

it("keeps a provider's session for its person, and from whoever signs in after them", () => {
  const signIn = (id: string) => {
    // The null step imitates a sign-out, which alone must not drop the token.
    sharedStore.set(userCell, null);
    sharedStore.set(userCell, { id, email: "" });
    return getDamSessionToken("box");
  };
  signIn("iris");
  setDamSessionToken("box", "secret");
  expect([signIn("iris"), signIn("noel")]).toEqual(["secret", undefined]);
});
