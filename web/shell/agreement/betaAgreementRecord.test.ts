import { expect, it } from "vitest";
import { isAcceptedBy, migrateBetaAgreement } from "./betaAgreementRecord";

const ACCEPTED = '{"accepted":true,"timestamp":"2024-05-01T10:00:00.000Z","version":"0.9"}';
const OWN = "beta-agreement-accepted:user:u1";
const LEGACY = "beta-agreement-accepted";

function storageOf(records: Record<string, string>) {
  const entries = new Map(Object.entries(records));
  return {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
    records: () => Object.fromEntries(entries),
  };
}

it.each([
  [{ [OWN]: ACCEPTED }, true],
  [{ [LEGACY]: ACCEPTED }, true],
  [{ "beta-agreement-accepted:user:u2": ACCEPTED }, false],
  [{ [OWN]: '{"accepted":"true"}' }, false],
  [{ [OWN]: "null" }, false],
  [{ [OWN]: "yes" }, false],
])("%o counts as accepted: %s", (records, accepted) => {
  expect(isAcceptedBy("u1", storageOf(records))).toBe(accepted);
});

it("moves the record without a person to the first one who signs in, unchanged", () => {
  const storage = storageOf({ [LEGACY]: ACCEPTED });
  expect(migrateBetaAgreement("u1", storage)).toBe(true);
  expect(storage.records()).toEqual({ [OWN]: ACCEPTED });
  expect(migrateBetaAgreement("u1", storage)).toBe(false);
});

it("keeps a person's own record", () => {
  const own = ACCEPTED.replace("0.9", "1.0.0");
  const storage = storageOf({ [LEGACY]: ACCEPTED, [OWN]: own });
  migrateBetaAgreement("u1", storage);
  expect(storage.records()).toEqual({ [OWN]: own });
});

it("leaves everything as it is when the storage is full", () => {
  const storage = storageOf({ [LEGACY]: ACCEPTED });
  const full = {
    ...storage,
    setItem: () => {
      throw new Error("full");
    },
  };
  expect(migrateBetaAgreement("u1", full)).toBe(false);
  expect(storage.records()).toEqual({ [LEGACY]: ACCEPTED });
});
