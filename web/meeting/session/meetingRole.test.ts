// @vitest-environment jsdom
import { expect, test } from "vitest";
import { resolveMeetingRole } from "./meetingRole";

test.each([
  [{ externalRole: "Co-Host" }, "admin"],
  [{ externalRole: "attendee", fallbackRole: "admin" }, "viewer"],
  [{ explicitRole: "", externalRole: "dancer", fallbackRole: "admin" }, "admin"],
  [{ explicitRole: "viewer", externalRole: "host" }, "viewer"],
  [{}, "viewer"],
] as const)("the role from %o is %s", (sources, role) => expect(resolveMeetingRole(sources)).toBe(role));
