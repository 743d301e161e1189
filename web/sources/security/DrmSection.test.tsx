// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { applyFeatureDefaults, resolvedSecurityChoiceAtom } from "../../policy/securityState";
import { protectionToggles } from "../../policy/useProtection";
import { sharedStore } from "../../stores/sharedStore";
import { DialogManager } from "../../ui/DialogManager";
import { DrmSection } from "./DrmSection";

it("offers the forensic watermark in place of DRM that the organization has on by default", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  applyFeatureDefaults({ drmDefault: "software" });
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  await act(async () =>
    root.render(
      <>
        <DrmSection variant="desktop" />
        <DialogManager />
      </>,
    ),
  );
  const turnOff = async (answer: string) => {
    await act(async () => host.querySelector<HTMLElement>("[role=switch]")?.click());
    const buttons = [...document.querySelectorAll<HTMLElement>("[role=dialog] button")];
    const button = buttons.find(({ textContent }) => textContent === answer);
    const press = new KeyboardEvent("keydown", { key: answer, bubbles: true });
    await act(async () => (button ? button.click() : document.dispatchEvent(press)));
    return sharedStore.get(resolvedSecurityChoiceAtom);
  };
  expect(await turnOff("Escape")).toEqual({ drm: true, forensic: false });
  expect(await turnOff("Use watermark")).toEqual({ drm: false, forensic: true });
  await act(async () => protectionToggles.disableForensic());
  expect(await turnOff("No protection")).toEqual({ drm: false, forensic: false });
  await act(async () => root.unmount());
});
