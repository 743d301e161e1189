import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { useChannelLimitRefusal } from "../../channels/useChannelLimitRefusal";
import { CloudStoragePanel } from "../../cloud/integrations/CloudStoragePanel";
import { SourceOptionRow } from "../../rows/SourceOptionRow";
import { INTEGRATIONS_OPTION, openUnless } from "../../rows/sourceOptions";
import { showSidePanel } from "../panels/sidePanel";
import type { AddEntryProps } from "./addEntry";

export function AddAppIntegrations({ options }: AddEntryProps) {
  const { showCloud, cloudDisabled } = options.sectionProps;
  const refusal = useChannelLimitRefusal();
  if (!showCloud) return null;
  return (
    <SourceOptionRow
      state={openUnless(cloudDisabled)}
      {...INTEGRATIONS_OPTION}
      refusal={refusal}
      onClick={() => {
        mixpanelService.track(MixpanelEvent.DesktopOpenDAMPanel);
        showSidePanel(CloudStoragePanel);
      }}
    />
  );
}
