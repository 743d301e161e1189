/*
 * Applies the stored theme and waits until the visitor has been identified before it mounts both
 * components under one QueryProvider, so neither of them renders earlier; without a root element,
 * nothing is mounted.
 */
import { createRoot } from "react-dom/client";
import "../../../web/ui/theme.css";
import { identifyVisitor } from "../../../web/account/identifyVisitor";
import { QueryProvider } from "../../../web/shell/QueryProvider";
import { applyTheme, readStoredTheme } from "../../../web/stores/themeState";
import { PlaylistProbe } from "./PlaylistProbe";
import { ProtectionPage } from "./ProtectionPage";

applyTheme(readStoredTheme());
await identifyVisitor(new AbortController().signal);
const root = document.getElementById("root");
if (root) {
  createRoot(root).render(
    <QueryProvider>
      <ProtectionPage />
      <PlaylistProbe />
    </QueryProvider>,
  );
}
