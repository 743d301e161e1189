import type { BrowserContext } from "playwright-core";
import { PER_USER_WORKSPACE_KEY_PREFIX, WORKSPACE_IS_CHOSEN_KEY } from "../../web/stores/workspaceState";

/** Iris belongs to two organisations, and has chosen to present from her personal workspace wherever she signs in. */
export const rememberPersonalWorkspace = (context: BrowserContext) =>
  context.addInitScript(
    ([isChosen, chosen]) => {
      try {
        localStorage.setItem(isChosen, "true");
        if (!localStorage.getItem(chosen)) localStorage.setItem(chosen, "me");
      } catch {
        // Empty documents have no storage.
      }
    },
    [WORKSPACE_IS_CHOSEN_KEY, `${PER_USER_WORKSPACE_KEY_PREFIX}user_iris`] as const,
  );
