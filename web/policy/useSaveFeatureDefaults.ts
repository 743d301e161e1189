import { useMutation, useQueryClient } from "@tanstack/react-query";
import { workspaceKey } from "../account/workspaceQueries";
import { apiErrorCode, apiErrorStatus } from "../api/errors";
import type { FeatureDefaults } from "../api/workspacesApi";
import { workspacesApi } from "../api/workspacesApi";
import { retryPress } from "../lib/retry";
import { toast } from "../ui/toast";
import { isDrmDefaultOn, isForensicDefaultOn } from "./securityChoice";

/** Somebody else has changed the defaults meanwhile, so that both protections would be enforced. */
export function isExclusiveSecurityConflict(error: unknown): boolean {
  return apiErrorStatus(error) === 409 && apiErrorCode(error) === "exclusive_security_conflict";
}

export function useSaveFeatureDefaults(slug: string) {
  const cache = useQueryClient();
  const refresh = () => cache.invalidateQueries({ queryKey: [...workspaceKey(slug), "feature-defaults"] });
  return useMutation({
    // One after another: a choice that is sent again must not overtake a later one.
    scope: { id: `feature-defaults/${slug}` },
    mutationFn: (defaults: FeatureDefaults) =>
      retryPress(() => workspacesApi.saveFeatureDefaults(slug, defaults)),
    onSuccess: (_saved, defaults) => {
      const reuploads = isDrmDefaultOn(defaults)
        ? " Films that were buffered without DRM have to be uploaded again."
        : "";
      const hides = isForensicDefaultOn(defaults)
        ? " Buffered films can't be shown while the watermark is on, also the next one of a running presentation."
        : "";
      // Turning it on had turned buffering off.
      const staysUnbuffered =
        defaults.forensicWatermarkDefault === "off" && defaults.fileBufferDefault === undefined
          ? " Files are still never buffered: choose “File buffering” to change that."
          : "";
      toast.info(
        "Your settings have been updated",
        `Changes apply from the next presentation — a presentation that is already live keeps its current settings.${reuploads}${hides}${staysUnbuffered}`,
        { group: "org-feature-defaults-saved", customIcon: null },
      );
      return refresh();
    },
    onError: (error) => {
      if (isExclusiveSecurityConflict(error)) {
        toast.error(
          "Another admin changed these settings",
          "The settings have been refreshed — please review them and try again.",
        );
      } else {
        toast.error("Couldn't save your changes", "Please try again.");
      }
      return refresh();
    },
  });
}
