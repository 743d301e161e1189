// @vitest-environment jsdom
import { act } from "react";
import { expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { showOnFakeTimers } from "../testPage";
import { StorageRow } from "./integrationRows";

it("opens a provider also while its account is still being checked", async () => {
  vi.spyOn(damApi, "checkStatus").mockReturnValue(new Promise(() => {}));
  const onOpen = vi.fn();
  const page = await showOnFakeTimers(<StorageRow damType="box" onOpen={onOpen} />);
  act(() => page.querySelector("button")?.click());
  expect(onOpen).toHaveBeenCalledWith(true);
});
