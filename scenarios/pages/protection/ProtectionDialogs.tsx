import { useState } from "react";
import { PresenterSettingsDialog } from "../../../web/settings/PresenterSettingsDialog";
import { Button } from "../../../web/ui/Button";
import { GraphicsAccelerationDialog } from "../../../web/ui/GraphicsAccelerationDialog";

export function ProtectionDialogs() {
  const [isInSettings, setInSettings] = useState(false);
  const [isAccelerationMissing, setAccelerationMissing] = useState(false);
  return (
    <div className="flex gap-2">
      <Button variant="outline" onClick={() => setInSettings(true)}>
        Settings
      </Button>
      <Button variant="outline" onClick={() => setAccelerationMissing(true)}>
        Present without acceleration
      </Button>
      <PresenterSettingsDialog
        open={isInSettings}
        onOpenChange={setInSettings}
        defaultBufferMode="s3"
        drmBufferedScreenshare
        forensicScreenshare
      />
      <GraphicsAccelerationDialog open={isAccelerationMissing} onOpenChange={setAccelerationMissing} />
    </div>
  );
}
