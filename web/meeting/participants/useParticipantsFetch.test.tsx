// @vitest-environment jsdom
import type { AxiosResponse } from "axios";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { apiClient } from "../../api/client";
import { sharedStore } from "../../stores/sharedStore";
import { participantSearchAtom, viewersAtom } from "./participantsState";
import { useParticipantsFetch } from "./useParticipantsFetch";

let people: ReturnType<typeof useParticipantsFetch>;

function Probe() {
  people = useParticipantsFetch("m1");
  return null;
}

test("the late answer to a former search changes nothing", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const answers = new Map<string, () => void>();
  apiClient.defaults.adapter = (config) =>
    new Promise((resolve) => {
      const name: string = config.params.search ?? "everybody";
      const none = { data: [], total: 0 };
      const data = { viewers: { data: [{ id: name, name }], total: 1 }, publishers: none, awaiting: none };
      answers.set(name, () => resolve({ data, status: 200, headers: {}, config } as AxiosResponse));
    });
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Probe />));

  await act(async () => {
    sharedStore.set(participantSearchAtom, "mara");
    const search = people.getParticipantsBySearch("mara");
    sharedStore.set(participantSearchAtom, "");
    const all = people.getParticipantsBySearch("");
    await vi.waitFor(() => expect(answers.size).toBe(2));
    answers.get("everybody")?.();
    await all;
    answers.get("mara")?.();
    await search;
  });
  expect([...sharedStore.get(viewersAtom).keys()]).toEqual(["everybody"]);
  act(() => root.unmount());
});
