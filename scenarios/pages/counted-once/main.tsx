import { createRoot } from "react-dom/client";
import "../../../web/ui/theme.css";
import { reportOrphanedLivePublishes, resumeLivePublish } from "../../../web/analytics/livePublishes";
import { mixpanelService } from "../../../web/analytics/service";
import { applyTheme, readStoredTheme } from "../../../web/stores/themeState";
import { LIVE_ROOM, PresentationsPage, presentedFile } from "./PresentationsPage";

applyTheme(readStoredTheme());
void mixpanelService.init("scenario");
// What the presenting screens do after a reload: the file goes on, the live video has ended with its page.
resumeLivePublish("dam", presentedFile());
reportOrphanedLivePublishes(LIVE_ROOM);

const root = document.getElementById("root");
if (root) createRoot(root).render(<PresentationsPage />);
