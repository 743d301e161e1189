import { expect, test } from "vitest";
import { resolveUpdateFeed } from "./updateFeed";

const prod = "https://app.example.com";

test.each([
  ["qa", "https://qa.example.com/", "https://qa.example.com"],
  ["qa", "http://localhost:4400", "http://localhost:4400"],
  ["qa", "http://qa.example.com", null],
  ["qa", undefined, null],
  ["QA", "https://qa.example.com", null],
  [undefined, "https://qa.example.com", null],
])("updateEnv %s with the URL %s has the feed %s", (updateEnv, qa, feed) => {
  expect(resolveUpdateFeed({ updateEnv, updateBaseUrls: { prod, qa } })).toBe(feed);
});
