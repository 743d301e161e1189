import { useAtomValue } from "../../stores/sharedStore";
import { workspaceSwitchingAtom } from "../../stores/workspaceState";
import { Spinner } from "../../ui/Spinner";

export function WorkspaceSwitchingOverlay() {
  if (!useAtomValue(workspaceSwitchingAtom)) return null;
  return (
    <div
      role="status"
      className="fixed inset-0 z-60 flex flex-col items-center justify-center gap-4 bg-page text-center text-ink"
    >
      <Spinner size={48} aria-hidden />
      <div>
        <p className="text-h3">Switching workspace…</p>
        <p className="text-ink-muted">This will only take a moment</p>
      </div>
    </div>
  );
}
