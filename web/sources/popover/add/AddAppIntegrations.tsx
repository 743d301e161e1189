import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { useChannelLimitRefusal } from "../../channels/useChannelLimitRefusal";
import { CloudStoragePanel } from "../../cloud/integrations/CloudStoragePanel";
import { useAppIntegrations } from "../../cloud/integrations/useAppIntegrations";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { INTEGRATIONS_OPTION } from "../../rows/sourceOptions";
import { showSidePanel } from "../panels/sidePanel";

export function AddAppIntegrations() {
  return (
    <SourceOptionRow
      state={useAppIntegrations().state}
      {...INTEGRATIONS_OPTION}
      refusal={useChannelLimitRefusal()}
      onClick={() => {
        mixpanelService.track(MixpanelEvent.DesktopOpenDAMPanel);
        showSidePanel(CloudStoragePanel);
      }}
    />
  );
}
