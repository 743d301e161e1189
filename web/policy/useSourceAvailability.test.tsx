// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { apiClient } from "../api/client";
import { testRefusal } from "../api/testRefusal";
import { userCell } from "../stores/identityState";
import { queryClient } from "../stores/queryClient";
import { sharedStore } from "../stores/sharedStore";
import { areBufferModesKnownAtom, screenshareBufferModeAtom } from "./bufferState";
import { forensicActiveAtom, protectionSyncedAtom } from "./securityState";
import { useApplyWorkspaceSecurityDefaults } from "./useApplyWorkspaceSecurityDefaults";
import { useBufferPreferencesSync } from "./useBufferPreferencesSync";
import { useSourceAvailability } from "./useSourceAvailability";

const LIST = "/workspaces";
const RECORD = "/workspaces/me";
const SETTINGS = "/workspaces/me/feature-defaults/effective";
const PREFERENCES = "/users/me/buffer-preferences";
const USER = { id: "iris", name: "Iris", email: "iris@example.com" };
const RESPONSES: Record<string, unknown> = {
  "/users/me": USER,
  [LIST]: [],
  [RECORD]: { slug: "me", type: "personal" },
  [SETTINGS]: { forensicWatermarkDefault: "on" },
  [PREFERENCES]: { appWindowBufferMode: "buffer" },
};

let root: Root;
let status: string;

function Page() {
  useBufferPreferencesSync();
  useApplyWorkspaceSecurityDefaults();
  status = useSourceAvailability()["screen-webrtc"].status;
  return null;
}

/** The service responds normally to all requests except those for `path`. */
async function openPage(path: string, respond: () => Promise<unknown>): Promise<void> {
  vi.spyOn(apiClient, "get").mockImplementation(
    async (url) => ({ data: await (url === path ? respond() : RESPONSES[url]) }) as never,
  );
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <Page />
      </QueryClientProvider>,
    ),
  );
}
const pass = (durationMs: number) => act(() => vi.advanceTimersByTimeAsync(durationMs));

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  sharedStore.set(userCell, USER);
  root = createRoot(document.createElement("div"));
});
afterEach(() => {
  act(() => root.unmount());
  queryClient.clear();
  sharedStore.set(userCell, null);
  for (const known of [areBufferModesKnownAtom, protectionSyncedAtom]) sharedStore.set(known, false);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("offers no source before the saved buffer modes have arrived", async () => {
  await openPage(PREFERENCES, async () => {
    await new Promise((resolve) => setTimeout(resolve, 3_000));
    return RESPONSES[PREFERENCES];
  });
  await pass(2_900);
  expect(sharedStore.get(protectionSyncedAtom)).toBe(true);
  expect(status).toBe("disabled");
  await pass(200);
  expect([status, sharedStore.get(screenshareBufferModeAtom)]).toEqual(["available", "buffer"]);
});

it.each([
  [PREFERENCES, 503],
  [LIST, 404],
  [RECORD, 403],
  [SETTINGS, 404],
])("offers sources although %s fails with %i", async (path, refusal) => {
  await openPage(path, () => Promise.reject(testRefusal(refusal)));
  await pass(60_000);
  expect(status).toBe("available");
});

it("offers sources at once in a personal workspace without rules", async () => {
  await openPage(SETTINGS, () => Promise.reject(testRefusal(404)));
  await pass(100);
  expect(status).toBe("available");
});

it("takes a load balancer's 404 for no answer", async () => {
  const page = testRefusal(404, {}, { "content-type": "text/html" });
  await openPage(SETTINGS, () => Promise.reject(page));
  await pass(60_000);
  expect(status).toBe("disabled");
});

it.each([
  [LIST, 503],
  [RECORD, 503],
  [SETTINGS, 503],
  [SETTINGS, 407],
  [LIST, 401],
  [SETTINGS, 401],
])(
  "offers nothing while %s has no answer but %i, so that nothing goes out unprotected",
  async (path, refusal) => {
    let isDown = true;
    await openPage(path, () =>
      isDown ? Promise.reject(testRefusal(refusal)) : Promise.resolve(RESPONSES[path]),
    );
    await pass(60_000);
    expect(status).toBe("disabled");
    isDown = false;
    await pass(20_000);
    expect([sharedStore.get(protectionSyncedAtom), sharedStore.get(forensicActiveAtom)]).toEqual([
      true,
      true,
    ]);
  },
);
