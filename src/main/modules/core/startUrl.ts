import { DEFAULT_START_URL } from "./constants";
import { AppState } from "./state";

/** What the main window loads. Only pages of its origin may use the bridge. */
export const getStartUrl = (): string => AppState.getConfig()?.startUrl ?? DEFAULT_START_URL;
