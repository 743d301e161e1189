// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { annotationsApi } from "../../api/annotationsApi";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { toast } from "../../ui/toast";
import { shareComments } from "./shareComments";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

async function startSharing(failures = 0) {
  const read = vi.spyOn(annotationsApi, "getSourceAnnotations");
  for (let failure = 0; failure < failures; failure += 1) read.mockRejectedValueOnce(new Error("signed out"));
  read.mockResolvedValue({ annotations: [], untimed: 0 });
  const publish = vi.fn((_body, reply) => reply({ ok: true }));
  disconnectWebSocket();
  connectWebSocket("iris");
  testSocket().on("source-annotations-publish", publish);
  testSocket().open("a");
  const sharing = new AbortController();
  shareComments("7", { provider: "flowpt", assetId: "v1", streamName: "Reel" }, sharing.signal);
  for (let failure = 0; failure < failures; failure += 1) await vi.advanceTimersByTimeAsync(15_000);
  await vi.waitFor(() => expect(publish).toHaveBeenCalledTimes(1));
  return { publish, sharing };
}

it("publishes unchanged comments again on a new connection, and announces them once", async () => {
  const announce = vi.spyOn(toast, "info");
  const { publish, sharing } = await startSharing();
  testSocket().open("b");
  await vi.waitFor(() => expect(publish).toHaveBeenCalledTimes(2));
  sharing.abort();
  expect(announce).toHaveBeenCalledOnce();
});

it("takes the comments from the room also when it ends during an outage", async () => {
  const { sharing } = await startSharing();
  const clear = vi.fn();
  testSocket().on("source-annotations-clear", clear);
  testSocket().lose();
  sharing.abort();
  expect(clear).toHaveBeenCalledWith({ roomId: "7" });
});

it("tells once that the comments can't be loaded, and goes on trying", async () => {
  vi.useFakeTimers();
  const fail = vi.spyOn(toast, "error").mockReturnValue(undefined as never);
  const { sharing } = await startSharing(3);
  sharing.abort();
  vi.useRealTimers();
  expect(fail).toHaveBeenCalledOnce();
});
