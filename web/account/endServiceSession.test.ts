// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { authApi } from "../api/authApi";
import { ApiError } from "../api/errors";
import { testRefusal } from "../api/testRefusal";
import { isSignOutUnsent } from "../stores/unsentSignOut";
import { endServiceSession } from "./endServiceSession";

const HTML = { "content-type": "text/html" };

test.each<[answer: string, error: Error, isTold: boolean]>([
  ["the service doesn't know the session any more", testRefusal(401), true],
  ["the service is renewed", testRefusal(502, {}, HTML), false],
  ["a hotel answers with its sign-in page", testRefusal(200, {}, HTML), false],
  ["a load balancer has nowhere to ask", testRefusal(404, {}, HTML), false],
  ["there is no network", new ApiError("Network Error"), false],
])("a sign-out when %s", async (_answer, error, isTold) => {
  vi.spyOn(authApi, "logout").mockRejectedValue(error);
  await expect(endServiceSession()).rejects.toBe(error);
  expect(isSignOutUnsent()).toBe(!isTold);
});
