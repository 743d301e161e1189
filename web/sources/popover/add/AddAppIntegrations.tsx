import { Blocks } from "lucide-react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { useChannelLimitRefusal } from "../../channels/useChannelLimitRefusal";
import { CloudStoragePanel } from "../../cloud/integrations/CloudStoragePanel";
import { useAppIntegrations } from "../../cloud/integrations/useAppIntegrations";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { showSidePanel } from "../panels/sidePanel";

export function AddAppIntegrations() {
  return (
    <SourceOptionRow
      state={useAppIntegrations().state}
      icon={<Blocks size={16} aria-hidden />}
      title="App integrations"
      subtitle="Share media directly from other apps"
      refusal={useChannelLimitRefusal()}
      onClick={() => {
        mixpanelService.track(MixpanelEvent.DesktopOpenDAMPanel);
        showSidePanel(CloudStoragePanel);
      }}
    />
  );
}
