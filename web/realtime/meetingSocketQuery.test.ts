// @vitest-environment jsdom
import { expect, test } from "vitest";
import { meetingSocketQuery } from "./meetingSocketQuery";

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
