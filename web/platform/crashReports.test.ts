// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { addBreadcrumb, captureException, startCrashReports } from "./crashReports";

it("a report tells what went wrong, and not what was clicked, logged or loaded before", async () => {
  const sent: string[] = [];
  const fetch = vi.fn(async (url: string, init?: RequestInit) => {
    if (url.includes("/envelope/")) sent.push(String(init?.body));
    return new Response("{}");
  });
  vi.stubGlobal("fetch", fetch);
  vi.spyOn(console, "warn").mockReturnValue();
  await startCrashReports("https://key@reports.example/1");

  document.body.innerHTML = `<button aria-label="Remove Long Shore R4.mov">x</button>`;
  document.querySelector("button")?.click();
  console.warn("Window selected: Long Shore - Timeline");
  await window.fetch("https://media.example/Long%20Shore.m4s?X-Amz-Signature=s3cret");
  addBreadcrumb({ category: "ice-filter", message: "2 candidates dropped" });
  captureException(new Error("The gateway is gone"));

  await vi.waitFor(() => expect(sent.join()).toContain("The gateway is gone"));
  expect(sent.join()).toContain("2 candidates dropped");
  expect(sent.join()).not.toMatch(/Long|s3cret/);
});
