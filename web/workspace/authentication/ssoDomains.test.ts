import { expect, it } from "vitest";
import { parseDomain, parseSetupFailure, relativeRecordName } from "./ssoDomains";

const malformed = { error: expect.stringContaining("Enter a domain like") };

it.each([
  [" Post.Kiln-3.Example ", { domain: "post.kiln-3.example" }],
  ["KILN.example", { error: "This workspace has already added that domain." }],
  ["", malformed],
  ["localhost", malformed],
  ["https://kiln.io", malformed],
  ["ada@kiln.io", malformed],
  ["-kiln.io", malformed],
  ["kiln-.io", malformed],
  [`${"a".repeat(64)}.io`, malformed],
])("reads the domain %j", (typed, result) => expect(parseDomain(typed, ["kiln.example"])).toEqual(result));

it.each([
  ["_verify.kiln.io", "_verify"],
  ["_verify.mykiln.io", "_verify.mykiln.io"],
])("shows the record name %s as %s", (name, shown) => {
  expect(relativeRecordName({ domain: "kiln.io", record: { type: "TXT", name, value: "" } })).toBe(shown);
});

it.each([
  ["https://app.test", { type: "sso-setup-failed", message: "Refused" }, "Refused"],
  ["https://app.test", { type: "sso-setup-failed", message: { text: "no string" } }, ""],
  ["https://other.test", { type: "sso-setup-failed", message: "Refused" }, undefined],
  ["https://app.test", { type: "AUTH_SUCCESS", message: "Refused" }, undefined],
  ["https://app.test", null, undefined],
])("trusts only its own origin's failure report: %s %j", (origin, data, text) => {
  expect(parseSetupFailure({ origin, data }, "https://app.test")).toBe(text);
});
