import { expect, it } from "vitest";
import type { AudienceEntry } from "../../../api/meetingApi";
import {
  audiencesFromConfig,
  noticeText,
  type PermissionAudience,
  participantRow,
  viewerSections,
} from "./panelRules";

const person = (name: string) => ({ id: name, name });
const [ada, ben, cleo] = [person("Ada"), person("Ben"), person("Cleo")];

it.each([
  { case: "without a search", search: "", total: 12, expected: [["Ada", "Ben"], 11, ["Cleo"]] },
  { case: "before the search's answer", search: " a", total: 12, expected: [["Ada", "Ben", "Cleo"], 3, []] },
  { case: "with the answer", search: "e ", total: 7, answered: "e", expected: [["Ada", "Ben"], 6, ["Cleo"]] },
  {
    case: "with fewer than are lost",
    search: "c",
    total: 0,
    answered: "c",
    expected: [["Ada", "Ben"], 0, ["Cleo"]],
  },
])("counts viewers $case", ({ search, total, answered = "", expected }) => {
  const sections = viewerSections({
    search,
    loaded: [ada, ben, cleo],
    searchTotal: { search: answered, count: total },
    notConnected: [[cleo, {}]],
    connectedViewerCount: 11,
  });
  const names = (list: { name?: string | null }[]) => list.map(({ name }) => name);
  expect([names(sections.viewers), sections.viewerCount, names(sections.notConnected)]).toEqual(expected);
});

it.each<[AudienceEntry[] | undefined, PermissionAudience]>([
  [["everyone", "no-one"], "none"],
  [["admins", "everyone"], "everyone"],
  [[], "none"],
  [undefined, "admins"],
])("takes the audiences %s for %s", (presentAudience, expected) => {
  const config = { presentAudience, pinAudience: [], drawAudience: [] };
  expect(audiencesFromConfig(config).present).toBe(expected);
});

it.each([
  [{ region: "us-west-2", operatingSystem: "iOS" }, "Oregon · iOS"],
  [{ region: "mars-1" }, "mars-1"],
  [
    { servers: [{ region: "eu-west-3" }, { region: "eu-west-3" }, { region: "us-east-1" }] },
    "Paris, Virginia",
  ],
  [{ servers: [{ region: "eu-west-3" }], streamType: "dam" }, "Global"],
  [{}, ""],
])("tells of %j where somebody is", (known, expected) => {
  expect(participantRow({ id: "1", ...known }).details).toBe(expected);
});

it.each([
  ["blocked", ["sign-in"], "Is asked to sign in to watch"],
  ["blocked", undefined, "Reads a notice in place of the video"],
  ["stalled", ["loss"], undefined],
  ["stalled", ["slow-connection"], "Connection too slow for this film"],
  ["playing", ["slow-connection"], undefined],
])("tells of a viewer who is %s by %j: %s", (state, issues, text) => {
  expect(noticeText({ state, issues })).toBe(text);
});
