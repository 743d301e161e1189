import { expect, test } from "vitest";
import { boundedLogTail, telemetryMessage } from "./logText";
import { redactTelemetryText } from "./redaction";

test.each([
  ["Authorization: Basic dXNlcjpw next", "Authorization: [redacted] next"],
  ["sent Bearer abc.def-1== ok", "sent Bearer [redacted] ok"],
  ["jwt eyJhbGci.eyJzdWI.c2ln!", "jwt [jwt]!"],
  ['{"password":"correct \\"horse\\", battery","n":2}', '{"password":"[redacted]","n":2}'],
  [String.raw`"{\"token\":\"abc\",\"x\":1}"`, String.raw`"{\"token\":\"[redacted]\",\"x\":1}"`],
  ["{ 'ice-pwd': 'a b', n: 1 }", "{ 'ice-pwd': '[redacted]', n: 1 }"],
  ["accessToken=abc&room=7", "accessToken=[redacted]&room=7"],
  ["spin: 5, tokens: 5", "spin: 5, tokens: 5"],
  ["open /Users/ann/Cut.mov, file:///home/bob/a", "open [path] file://[path]"],
  [String.raw`open C:\Users\Ann\a.mov now`, "open [path] now"],
  ["mail ann.b+c@mail.example.co.uk.", "mail [email]."],
  ["GET https://host/p?sig=abc&x=1 200", "GET https://host/p?[query] 200"],
  ["from 10.0.0.7:80 and fe80::1 and 2001:db8:0:1:2:3:4:5", "from [ip]:80 and [ip] and [ip]"],
  ["at std::thread::run(", "at std::thread::run("],
  ["0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f.local <a>", "[mdns] ‹a›"],
])("%s", (text, redacted) => expect(redactTelemetryText(text)).toBe(redacted));

test.each([
  ["one long word", "a"],
  ["words joined by hyphens and dots", "abc-def."],
  ["hex bytes", "7B:8B:"],
  ["half a token again and again", "eyJ"],
  ["keys without values", "token="],
])("redacts a line of 300 kB in less than a second: %s", (_shape, piece) => {
  const line = piece.repeat(300_000 / piece.length);
  const startedAt = performance.now();
  redactTelemetryText(line);
  // Some 10 ms; a search that starts anew at every character takes minutes.
  expect(performance.now() - startedAt).toBeLessThan(1_000);
});

test("a log tail keeps the newest lines that fit, whole", () => {
  const lines = Array.from({ length: 60 }, (_, index) => `line ${index}`);
  expect(boundedLogTail(lines).split("\n")).toEqual(lines.slice(10));
  expect(boundedLogTail(["older", "ééééé", "last"], 50, 17)).toBe("ééééé\nlast");
  expect(boundedLogTail(["old", "y".repeat(10_000)])).toBe("y".repeat(8_191));
  expect(telemetryMessage("z".repeat(600))).toHaveLength(500);
  expect(telemetryMessage(null)).toBeUndefined();
});
