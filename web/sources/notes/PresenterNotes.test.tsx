// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { annotationsApi } from "../../api/annotationsApi";
import { heldRoomAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { toast } from "../../ui/toast";
import { annotationWritebackEnabledAtom } from "./annotationTarget";
import PresenterNotes from "./PresenterNotes";

it("says once in a presentation that drawings aren't saved, until the presenter has used the switch", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(annotationsApi, "isWritebackEnabled").mockResolvedValue(true);
  const told = vi.spyOn(toast, "info");
  const present = (assetId: string, damType: DamType = DamType.FRAMEIO) =>
    act(async () =>
      sharedStore.set(heldRoomAtom, {
        ...{ roomId: "1", pipeline: "buffered" },
        source: { type: "dam", damFile: { assetId, name: assetId, damType } },
      }),
    );
  const stop = () => act(async () => sharedStore.set(heldRoomAtom, null));
  const save = (isOn: boolean) => act(async () => sharedStore.set(annotationWritebackEnabledAtom, isOn));
  sharedStore.set(userCell, { id: "iris", email: "" });
  const root = createRoot(document.createElement("div"));
  act(() =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <PresenterNotes />
      </QueryClientProvider>,
    ),
  );

  await present("stored", DamType.LOCAL);
  expect(told).not.toHaveBeenCalled();
  await present("a");
  await present("b");
  expect(told.mock.calls).toEqual([["Annotations on this film aren't saved to Frame.io"]]);
  await stop();
  await present("a");
  expect(told).toHaveBeenCalledTimes(2);
  await save(true);
  await save(false);
  await stop();
  await present("a");
  expect(told).toHaveBeenCalledTimes(2);
  await stop();
  act(() => root.unmount());
});
