import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createLogger } from "./logging";
import { initializeSentry, reportNativeError, setUser } from "./sentry";

interface ReportedEvent {
  exception?: { values: { value: string }[] };
  tags: Record<string, string>;
  extra: Record<string, unknown>;
  breadcrumbs?: unknown[];
}

let server: Server;
const events: ReportedEvent[] = [];
const config = { isPackaged: true, version: "4.0.4", userData: "/data", raw: {} };

beforeEach(() => {
  for (const kind of ["log", "warn", "error"] as const) vi.spyOn(console, kind).mockReturnValue();
});
beforeAll(async () => {
  server = createServer(async (request, response) => {
    let text = "";
    for await (const piece of request.setEncoding("utf8")) text += piece;
    response.end("{}");
    const parts = text
      .split("\n")
      .filter(Boolean)
      .map((part) => JSON.parse(part));
    events.push(...parts.filter((part) => part.exception));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
});
afterAll(() => server.close());

test("without a DSN nothing starts and nothing fails", () => {
  const load = vi.fn();
  expect(initializeSentry(config, "/nowhere", fetch, load)).toBe(false);
  expect(load).not.toHaveBeenCalled();
  reportNativeError("seekTo", "no engine");
});

test("an engine's failure arrives with its operation and user, a harmless one never", async () => {
  const { port } = server.address() as AddressInfo;
  const sentryDsn = `http://${"0".repeat(32)}@127.0.0.1:${port}/1`;
  expect(initializeSentry({ ...config, sentryDsn }, "/nowhere", fetch)).toBe(true);
  setUser({ id: "user_mara", email: "mara@example.com" });

  createLogger("StreamingHandlers").info("File source selected:", "/Films/Long Shore R4.mov");
  reportNativeError("seekTo", new Error("No active video source"));
  reportNativeError("initialize", { error: "no encoder" }, { initResult: false });
  createLogger("Janus").error(new Error("lost"));
  await vi.waitFor(() => expect(events).toHaveLength(2));

  // Each report is a request of its own, and they arrive in either order.
  const logged = events.find(({ tags }) => tags.module === "Janus");
  const native = events.find((event) => event !== logged);
  expect(native?.exception?.values[0]?.value).toBe("Native Addon: no encoder");
  expect(native?.tags).toMatchObject({ operation: "initialize", userId: "user_mara", appVersion: "4.0.4" });
  expect(native?.extra).toMatchObject({ initResult: false, nativeOperation: "initialize" });
  expect(logged?.exception?.values[0]?.value).toBe("lost");
  expect(JSON.stringify(events.map(({ breadcrumbs }) => breadcrumbs))).not.toContain("Long Shore");
});
