// @vitest-environment jsdom
import { act } from "react";
import { expect, it, vi } from "vitest";
import { showOnFakeTimers } from "../testPage";
import { StorageRow } from "./integrationRows";

it("opens a provider also while its account is still being checked", async () => {
  const status = { loading: true, authenticated: false };
  const onOpen = vi.fn();
  const page = await showOnFakeTimers(<StorageRow damType="box" status={status} onOpen={onOpen} />);
  act(() => page.querySelector("button")?.click());
  expect(onOpen).toHaveBeenCalledWith(true);
});
