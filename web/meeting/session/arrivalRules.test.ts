// @vitest-environment jsdom
import { expect, test } from "vitest";
import { meetingSocketQuery } from "../../realtime/meetingSocketQuery";
import { lockedHeightPx } from "./landscapeLock";
import { resolveMeetingRole } from "./meetingRole";

test.each([
  [{ externalRole: "Co-Host" }, "admin"],
  [{ externalRole: "attendee", fallbackRole: "admin" }, "viewer"],
  [{ explicitRole: "", externalRole: "dancer", fallbackRole: "admin" }, "admin"],
  [{ explicitRole: "viewer", externalRole: "host" }, "viewer"],
  [{}, "viewer"],
] as const)("the role from %o is %s", (sources, role) => expect(resolveMeetingRole(sources)).toBe(role));

test("a guest names themselves to the meeting, a user their workspace", () => {
  const guest = { id: "g1", name: "Gus", isGuest: true } as const;
  const user = { id: "u1", name: "Una", email: "", isGuest: false } as const;
  expect(meetingSocketQuery("a b", guest, null, "films")).toMatchObject({
    meetingId: "a b",
    platformUserId: "g1",
    platformUserName: "Gus",
  });
  expect(meetingSocketQuery("a b", guest, null, "films")).not.toHaveProperty("workspaceSlug");
  const query = meetingSocketQuery("a b", user, null, "films");
  expect(query.workspaceSlug).toBe("films");
  expect(query).not.toHaveProperty("platformUserId");
});

const phone = {
  userAgent: "Mozilla/5.0 (Linux; Android 14) Chrome/120",
  orientationType: "landscape-primary",
  innerWidth: 800,
  innerHeight: 760,
  screenWidth: 412,
  screenHeight: 915,
};
test.each([
  ["a phone on its side", { visibleHeight: 331.6 }, 332],
  ["a nearly square window without a visible height", {}, 368],
  ["a wide window without a visible height", { innerHeight: 360 }, 360],
  ["a phone held upright", { orientationType: "portrait-primary" }, null],
  ["a computer", { userAgent: "Mozilla/5.0 (X11; Linux x86_64)" }, null],
])("%s is held at %s px", (_name, view, height) => {
  expect(lockedHeightPx({ ...phone, ...view })).toBe(height);
});
