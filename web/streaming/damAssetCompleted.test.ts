import { expect, it, vi } from "vitest";
import { damApi } from "../api/damApi";
import type { LocalFileRecord } from "../stores/localFiles";
import { sharedStore } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";
import { checkDamAssetCompleted } from "./damAssetCompleted";

it("finds a stored film that the service lists with its folder", async () => {
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  const listed = [{ s3Key: "noel/cut.mp4", isPrepared: true } as LocalFileRecord];
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue(listed);
  expect(await checkDamAssetCompleted("cut", "local")).toBe(true);
});
