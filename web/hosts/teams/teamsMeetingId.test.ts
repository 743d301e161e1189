import { expect, test } from "vitest";
import { teamsMeetingIdFromThread } from "./teamsMeetingId";

test.each([
  ["19:0af3@thread.tacv2", "0af3"],
  ["19:meeting_Demo1@thread.v2", "Demo1"],
  [btoa("0#19:meeting_Demo1@thread.v2#0"), "Demo1"],
  ["19:meeting_a-b_c@thread.skype", "a-b_c"],
  ["call#1234567890", "1234567890"],
  ["call#123456789", undefined],
  ["abcd", undefined],
])("%s names the meeting %s", (thread, meetingId) => {
  expect(teamsMeetingIdFromThread(thread)).toBe(meetingId);
});
