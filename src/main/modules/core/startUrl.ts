import { DEFAULT_START_URL } from "./constants";
import { appState } from "./state";

/** What the main window loads. Only pages of its origin may use the bridge. */
export const getStartUrl = (): string => appState.config?.startUrl ?? DEFAULT_START_URL;
