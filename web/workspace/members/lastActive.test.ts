import { expect, it } from "vitest";
import { compareByLastActive, formatInviteAge, formatLastActive } from "./lastActive";

const NOW = Date.parse("2025-06-20T12:00:00Z");
const [HOUR, DAY] = [3600, 86_400];
const ago = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();

it.each([
  [undefined, "Never", ""],
  ["not a time", "Never", ""],
  [ago(-HOUR), "Just now", "Invited 1 min ago"],
  [ago(10), "Just now", "Invited 1 min ago"],
  [ago(90), "2 min ago", "Invited 2 min ago"],
  [ago(2.5 * HOUR), "3h ago", "Invited 3h ago"],
  [ago(DAY), "1 day ago", "Invited 1 day ago"],
  [ago(36 * HOUR), "2 days ago", "Invited 2 days ago"],
  [ago(6.6 * DAY), "1 week ago", "Invited 1 week ago"],
  [ago(31 * DAY), "4 weeks ago", "Invited 4 weeks ago"],
])("labels %s", (time, lastActive, inviteAge) => {
  expect([formatLastActive(time, NOW), formatInviteAge(time, NOW)]).toEqual([lastActive, inviteAge]);
});

it("shows the date from five weeks on, for an invitation without the year", () => {
  expect(formatLastActive(ago(34 * DAY), NOW)).toContain("2025");
  expect(formatInviteAge(ago(34 * DAY), NOW)).not.toMatch(/2025|ago/);
});

it("puts the most recent first and the never active last", () => {
  const sorted = [null, ago(DAY), "not a time", ago(5)]
    .map((lastActiveAt) => ({ lastActiveAt }))
    .sort(compareByLastActive);
  expect(sorted.map(({ lastActiveAt }) => lastActiveAt)).toEqual([ago(5), ago(DAY), null, "not a time"]);
});
