import { expect, test } from "vitest";
import { testRefusal } from "../api/testRefusal";
import { exchangeOAuthCodeOnce } from "./exchangeOAuthCode";

const ann = { id: "u1", email: "ann@example.com", name: "Ann" };

test("a code that is delivered twice is exchanged once", async () => {
  let exchanges = 0;
  const calls = {
    exchange: async () => {
      exchanges += 1;
      return { token: "t1" };
    },
    getMe: async () => ann,
  };
  const [first, second] = await Promise.all([
    exchangeOAuthCodeOnce("twice", calls),
    exchangeOAuthCodeOnce("twice", calls),
  ]);
  expect(first).toEqual({ status: "signed-in", user: ann, token: "t1", recovered: false });
  expect(second).toBe(first);
  expect(exchanges).toBe(1);
});

test.each([
  ["a used code counts when the session is there", 404, ann, { status: "signed-in", recovered: true }],
  ["a used code without a session", 404, undefined, { status: "failed", httpCode: 404 }],
  ["any other refusal", 500, ann, { status: "failed", httpCode: 500 }],
])("%s", async (name, status, user, outcome) => {
  const exchange = () => Promise.reject(testRefusal(status));
  expect(await exchangeOAuthCodeOnce(name, { exchange, getMe: async () => user })).toMatchObject(outcome);
});
