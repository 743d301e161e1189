import { expect, it, vi } from "vitest";
import { notifyAll } from "./listeners";

it("logs listeners that throw or reject, and still calls the others", async () => {
  const logged = vi.spyOn(console, "error").mockReturnValue();
  const last = vi.fn();
  notifyAll([() => JSON.parse("{"), async () => JSON.parse("{"), last], "seat");
  expect(last).toHaveBeenCalledWith("seat");
  await vi.waitFor(() => expect(logged).toHaveBeenCalledTimes(2));
});
