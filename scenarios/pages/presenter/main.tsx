import { createRoot } from "react-dom/client";
import "../../../web/ui/theme.css";
import { identifyVisitor } from "../../../web/account/identifyVisitor";
import { connectWebSocket } from "../../../web/realtime/socket";
import { userAtom } from "../../../web/stores/identityState";
import { sharedStore } from "../../../web/stores/sharedStore";
import { applyTheme, readStoredTheme } from "../../../web/stores/themeState";
import { PresenterPage } from "./PresenterPage";

applyTheme(readStoredTheme());
await identifyVisitor(new AbortController().signal);
const userId = sharedStore.get(userAtom)?.id;
if (userId) connectWebSocket(userId);
const root = document.getElementById("root");
if (root) createRoot(root).render(<PresenterPage />);
