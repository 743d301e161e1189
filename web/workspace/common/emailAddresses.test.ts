import { expect, it } from "vitest";
import { addAddresses } from "./emailAddresses";

it.each([
  [
    "splits on any run of separators",
    "B@X.io;  c@x.io,\nD@x.IO",
    { list: ["a@x.io", "b@x.io", "c@x.io", "d@x.io"] },
  ],
  [
    "takes the addresses of recipients that were copied from a mail",
    `Bo Li <b@x.io>; "Li, Cy" <c@x.io>, d@x.io, 'e@x.io' <e@x.io>\nf@x.io`,
    { list: ["a@x.io", "b@x.io", "c@x.io", "d@x.io", "e@x.io", "f@x.io"] },
  ],
  [
    "takes the addresses out of a table's columns",
    "Anna Lee\tb@x.io\tEditor\r\nCy\tc@x.io\t",
    { list: ["a@x.io", "b@x.io", "c@x.io"] },
  ],
  ["names what a table without addresses holds", "Bo\tCy", { invalid: "bo" }],
  ["names a recipient without an address", "Bo <b@x.io>; cy", { invalid: "cy" }],
  ["keeps the first of two equal addresses", "b@x.io A@x.io B@x.io", { list: ["a@x.io", "b@x.io"] }],
  ["takes separators alone as nothing", " ;, ", { list: ["a@x.io"] }],
  ["names the first invalid piece and adds none", "b@x.io Nobody c@x", { invalid: "nobody" }],
  ["wants a dot after the at sign", "first.last@host", { invalid: "first.last@host" }],
  ["wants exactly one at sign", "a@b@x.io", { invalid: "a@b@x.io" }],
])("%s", (_rule, text, result) => expect(addAddresses(["a@x.io"], text)).toEqual(result));
