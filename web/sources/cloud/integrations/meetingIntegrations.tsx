import type { ComponentType } from "react";
import { type ConnectFormProps, CredentialConnectGate, DAMPanel } from "../ProviderPanel";
import { FlowPtConnectDialog } from "./FlowPtConnectDialog";
import { IconikConnectDialog } from "./IconikConnectDialog";
import { MirisDialog } from "./MirisDialog";
import { StudioStreamKeyDialog } from "./StudioStreamKeyDialog";
import type { AppIntegration } from "./useAppIntegrations";

export interface MeetingIntegration {
  /** Takes the list's place. */
  View?: ComponentType<{ onClose: () => void }>;
  /** Opens over the list: instead of the view while the account is not connected, or always without a view. */
  Dialog?: ComponentType<ConnectFormProps & { onPresented: () => void }>;
}

/** What each integration opens in a meeting. */
export const MEETING_INTEGRATIONS: Partial<Record<AppIntegration, MeetingIntegration>> = {
  tessavonstudio: { Dialog: StudioStreamKeyDialog },
  miris: { Dialog: MirisDialog },
  frameio: { View: ({ onClose }) => <DAMPanel damType="frameio" onClose={onClose} isInMeeting /> },
  box: { View: ({ onClose }) => <DAMPanel damType="box" onClose={onClose} isInMeeting /> },
  iconik: {
    View: ({ onClose }) => (
      <CredentialConnectGate
        damType="iconik"
        onClose={onClose}
        isInMeeting
        ConnectForm={IconikConnectDialog}
      />
    ),
    Dialog: IconikConnectDialog,
  },
  flowpt: {
    View: ({ onClose }) => (
      <CredentialConnectGate
        damType="flowpt"
        onClose={onClose}
        isInMeeting
        ConnectForm={FlowPtConnectDialog}
      />
    ),
    Dialog: FlowPtConnectDialog,
  },
};
