// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { annotationsApi } from "../../../api/annotationsApi";
import { StrokeRecord } from "../../../realtime/events/drawing";
import { userCell } from "../../../stores/identityState";
import { queryClient } from "../../../stores/queryClient";
import { sharedStore } from "../../../stores/sharedStore";
import type { AnnotationProvider } from "../../../stores/vocabulary";
import { toast } from "../../../ui/toast";
import { StrokeManager } from "../strokeManager";
import UnsavedMarksNotice from "./UnsavedMarksNotice";

it("tells a presenter who uses review tools, with the first mark, that marks aren't saved", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(annotationsApi, "isWritebackEnabled").mockResolvedValue(true);
  const tell = vi.spyOn(toast, "warning");
  sharedStore.set(userCell, { id: "iris", email: "" });
  const root = createRoot(document.createElement("div"));
  /** Returns the reasons that the presenter reads while two marks are drawn. */
  async function drawOn(damType: string, savedTo?: AnnotationProvider | null) {
    const strokes = new StrokeManager(undefined, { now: () => 0 });
    await act(async () =>
      root.render(
        <QueryClientProvider client={queryClient}>
          <UnsavedMarksNotice {...{ strokes, damType, savedTo }} />
        </QueryClientProvider>,
      ),
    );
    tell.mockClear();
    const points = [{ x: 0, y: 0, timestamp: 0 }];
    for (const id of ["1", "2"]) strokes.addStroke(StrokeRecord.parse({ id, ttl: 0, createdAt: 0, points }));
    return tell.mock.calls.map(([, reason]) => reason);
  }

  expect(await drawOn("local", null)).toEqual([]);
  expect(await drawOn("frameio", null)).toEqual(["“Save live annotations to Frame.io” is off."]);
  expect(await drawOn("frameio")).toEqual([]);
  expect(await drawOn("frameio", "frameio")).toEqual([]);
  expect(await drawOn("local", null)).toEqual([expect.stringMatching(/^Only those on films from a review/)]);
  act(() => root.unmount());
});
