import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "./testing/temporaryFolder";
import { UpdateFailureLogger } from "./updateFailureLogger";

const open = (userData: string) => new UpdateFailureLogger({ version: "4.0.4", isPackaged: true, userData });

test("replaces a corrupt file, and keeps the newest 50 entries across restarts", () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "update-errors.json"), "[{");
  const failures = open(folder);
  for (let number = 1; number <= 51; number++) failures.logCheckError(new Error(`${number}`));
  const messages = open(folder)
    .getAllErrors()
    .map(({ error }) => error.message);
  expect([messages.length, messages[0], messages.at(-1)]).toEqual([50, "51", "2"]);
});

test("the summary counts each kind, and clearing also empties the file", () => {
  const failures = open(temporaryFolder());
  expect(failures.getLogFileContent()).toBeNull();
  failures.logCheckError(new Error("first"));
  failures.logPermissionError(new Error("denied"), "/tmp");
  failures.logCheckError(new Error("last"));
  expect(failures.getErrorSummary()).toMatchObject({
    totalErrors: 3,
    errorTypes: { UPDATE_CHECK_ERROR: 2, UPDATE_PERMISSION_ERROR: 1 },
    lastError: { error: { message: "last" } },
  });
  failures.clearErrors();
  expect([failures.getErrorSummary().lastError, failures.getLogFileContent()]).toEqual([null, "[]"]);
});

test("an entry that can't be saved stays reportable", () => {
  const failures = open(join(temporaryFolder(), "missing"));
  failures.logNetworkError(Object.assign(new Error(""), { statusCode: 503 }));
  expect(failures.getRecentErrors(3)).toMatchObject([
    { error: { message: "Network error during update", statusCode: 503, httpStatusCode: 503 } },
  ]);
});
