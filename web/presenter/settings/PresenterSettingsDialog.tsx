import type { Theme } from "../../stores/themeState";

interface PresenterSettingsDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  hideBufferSettings?: boolean;
  showUpdates?: boolean;
  showGaRoute?: boolean;
  onThemeSave?: (theme: Theme) => void;
  onDismiss?: () => void;
}

export function PresenterSettingsDialog(_props: PresenterSettingsDialogProps) {
  return null;
}
