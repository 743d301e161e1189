import { useState } from "react";
import type { DamConnectResult } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import type { CredentialProvider } from "../../../stores/cloudProviders";
import { damSessionActions } from "../../../streaming/store/damSessions";
import { toast } from "../../../ui/toast";
import { useUnmountSignal } from "../../../ui/useUnmountSignal";
import { connectionError, trackConnection } from "./providerConnection";

type Values = Record<string, string>;

/** What an account is connected with; the texts of the form name the same fields. */
export interface CredentialValues {
  iconik: { appId: string; authToken: string };
  flowpt: { siteUrl: string; scriptName: string; scriptKey: string };
}

interface CredentialConnection<Fields extends Values = Values> {
  initial: Fields;
  /** Never stays in the form after it was submitted. */
  secret: keyof Fields;
  connect: (values: Fields) => Promise<DamConnectResult>;
  failureText: string;
}

/** Checks that the request takes what the form holds; the form itself treats all fields alike. */
const connection = <Fields extends Values>(given: CredentialConnection<Fields>) =>
  given as unknown as CredentialConnection;

const CREDENTIAL_CONNECT_CONFIG: Record<CredentialProvider, CredentialConnection> = {
  iconik: connection<CredentialValues["iconik"]>({
    initial: { appId: "", authToken: "" },
    secret: "authToken",
    connect: damApi.connectIconik,
    failureText: "Failed to connect to Iconik",
  }),
  flowpt: connection<CredentialValues["flowpt"]>({
    initial: { siteUrl: "", scriptName: "", scriptKey: "" },
    secret: "scriptKey",
    connect: damApi.connectFlowPT,
    failureText: "Failed to connect to Flow PT",
  }),
};

/** Resolves with whether the account is connected; shows why not. */
async function connectWithCredentials(damType: CredentialProvider, values: Values): Promise<boolean> {
  const { connect, failureText } = CREDENTIAL_CONNECT_CONFIG[damType];
  trackConnection(damType, "Start", { damType });
  try {
    const { success, sessionId } = await connect(values);
    if (!success) throw new Error(failureText);
    const session = await damApi.exchangeSession(sessionId);
    if (!session.success) throw new Error("Failed to exchange session");
    damSessionActions.setTokenExpiry(damType, session.expiresAt);
    damSessionActions.setAuthFailed(damType, false);
    trackConnection(damType, "Success", { damType });
    return true;
  } catch (error) {
    const failure = connectionError(error, "Failed to connect");
    // Not the error itself: it carries the request, and with it the credentials.
    console.error(`[useDamCredentialConnect:${damType}] Connect failed:`, failure.error, failure.errorCode);
    trackConnection(damType, "Failure", { damType, ...failure });
    // The form has dropped the secret.
    const next = "Check what you entered, and paste the key again.";
    toast.error(failure.error, next, { group: `${damType}-auth-error` });
    return false;
  }
}

function useDamCredentialConnect(damType: CredentialProvider) {
  const [isConnecting, setConnecting] = useState(false);
  const unmountSignal = useUnmountSignal();
  return {
    isConnecting,
    /** Resolves with false, too, when the form has gone meanwhile. */
    async connect(values: Values): Promise<boolean> {
      setConnecting(true);
      const isConnected = await connectWithCredentials(damType, values);
      if (unmountSignal().aborted) return false;
      setConnecting(false);
      return isConnected;
    },
  };
}

/** The values of a provider's credential form, and its way to the service. */
export function useDamCredentialForm(damType: CredentialProvider, onConnected: () => void) {
  const { initial, secret } = CREDENTIAL_CONNECT_CONFIG[damType];
  const [values, setValues] = useState(initial);
  const { isConnecting, connect } = useDamCredentialConnect(damType);
  const isComplete = Object.values(values).every((value) => value.trim() !== "");

  return {
    values,
    isComplete,
    isConnecting,
    setField: (name: string, value: string) => setValues((current) => ({ ...current, [name]: value })),
    reset: () => setValues(initial),
    async submit() {
      if (!isComplete || isConnecting) return;
      const trimmed = Object.fromEntries(Object.entries(values).map(([name, value]) => [name, value.trim()]));
      setValues((current) => ({ ...current, [secret]: "" }));
      if (!(await connect(trimmed))) return;
      setValues(initial);
      onConnected();
    },
  };
}

export type CredentialForm = ReturnType<typeof useDamCredentialForm>;

export const useIconikCredentialForm = (onConnected: () => void) =>
  useDamCredentialForm("iconik", onConnected);
export const useFlowPtCredentialForm = (onConnected: () => void) =>
  useDamCredentialForm("flowpt", onConnected);
