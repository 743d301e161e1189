import { createRoot } from "react-dom/client";
import "../../../web/ui/theme.css";
import { applyTheme, readStoredTheme } from "../../../web/stores/themeState";
import { KitPage } from "./KitPage";

applyTheme(readStoredTheme());
const root = document.getElementById("root");
if (root) createRoot(root).render(<KitPage />);
