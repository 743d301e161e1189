import { MutationObserver, onlineManager } from "@tanstack/react-query";
import { expect, it, vi } from "vitest";
import { queryClient } from "./queryClient";

it("sends a press at once though the browser reports no network: later, nobody may want it any more", async () => {
  onlineManager.setOnline(false);
  const send = vi.fn(async () => {});
  void new MutationObserver(queryClient, { mutationFn: send }).mutate();
  await vi.waitFor(() => expect(send).toHaveBeenCalled());
});
