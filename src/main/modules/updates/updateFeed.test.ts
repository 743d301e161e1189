import { expect, test } from "vitest";
import { resolveUpdateFeed } from "./updateFeed";

const prod = "https://app.example.com";

test.each([
  ["qa", "https://qa.example.com/", "https://qa.example.com"],
  ["qa", "http://localhost:4400", "http://localhost:4400"],
  ["qa", "http://qa.example.com", undefined],
  ["qa", undefined, undefined],
  ["QA", "https://qa.example.com", undefined],
  [undefined, "https://qa.example.com", undefined],
])("updateEnv %s with the URL %s has the feed %s", (updateEnv, qa, baseUrl) => {
  expect(resolveUpdateFeed({ updateEnv, updateBaseUrls: { prod, qa } })?.baseUrl).toBe(baseUrl);
});
