/*
 * Fills the stores and opens the connection that the uploads page relies on, then mounts it. The
 * order matters: the socket takes the user's id from the store once identification is over, or an
 * empty string if there is none. Organization and meeting come from the query string, and
 * window.uploads is in place before the first render.
 */
import { createRoot } from "react-dom/client";
import "../../../web/ui/theme.css";
import { identifyVisitor } from "../../../web/account/identifyVisitor";
import { mixpanelService } from "../../../web/analytics/service";
import { connectWebSocket } from "../../../web/realtime/socket";
import { userAtom } from "../../../web/stores/identityState";
import { sharedStore } from "../../../web/stores/sharedStore";
import { applyTheme, readStoredTheme } from "../../../web/stores/themeState";
import { currentOrganizationIdAtom } from "../../../web/stores/workspaceState";
import { pageApi } from "./pageApi";
import { UploadsPage } from "./UploadsPage";

const query = new URLSearchParams(location.search);
applyTheme(readStoredTheme());
void mixpanelService.init("scenario");
await identifyVisitor(new AbortController().signal);
sharedStore.set(currentOrganizationIdAtom, query.get("organization"));
connectWebSocket(sharedStore.get(userAtom)?.id ?? "", { meetingId: query.get("meeting") ?? "" });
window.uploads = pageApi;

const root = document.getElementById("root");
if (root) createRoot(root).render(<UploadsPage />);
