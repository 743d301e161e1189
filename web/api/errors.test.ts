import { expect, test } from "vitest";
import { isForbiddenOrNotFound, isPassingFailure, isSessionRefused } from "./errors";
import { testRefusal } from "./testRefusal";

test.each<[answer: string, status: number, type: string, passes: boolean, refuses: boolean]>([
  ["a service that is being renewed", 502, "text/html", true, false],
  ["a firewall's page", 403, "text/html; charset=utf-8", true, false],
  ["the service's own refusal", 403, "application/json", false, true],
])("%s", (_answer, status, type, passes, refuses) => {
  const error = testRefusal(status, {}, { "content-type": type });
  expect([isPassingFailure(error), isSessionRefused(error), isForbiddenOrNotFound(error)]).toEqual([
    passes,
    refuses,
    refuses,
  ]);
});
