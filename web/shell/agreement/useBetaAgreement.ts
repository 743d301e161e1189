import { useEffect } from "react";
import { userAtom } from "../../stores/identityState";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import {
  type BetaAgreementRecord,
  betaAgreementKey,
  isAcceptedBy,
  migrateBetaAgreement,
} from "./betaAgreementRecord";

export const BETA_AGREEMENT_PATH = "/beta-agreement";

/** Dispatched after every write: storage events don't fire in the writing tab. */
export const betaAgreementVersionAtom = atom(0);

/** Every guarded page asks, and a browser that refuses storage throws as soon as it is named. */
function agreementStorage(): Storage | null {
  try {
    return window.localStorage;
  } catch {
    return null;
  }
}

export const betaAgreementAcceptedAtom = atom((get) => {
  get(betaAgreementVersionAtom);
  const userId = get(userAtom)?.id;
  const storage = agreementStorage();
  return storage !== null && isAcceptedBy(userId, storage);
});

function reread(): void {
  sharedStore.set(betaAgreementVersionAtom, (version) => version + 1);
}

export function useBetaAgreementMigration(): void {
  const userId = useAtomValue(userAtom)?.id;
  useEffect(() => {
    const storage = agreementStorage();
    if (userId && storage && migrateBetaAgreement(userId, storage)) reread();
  }, [userId]);
}

export function useBetaAgreement() {
  useBetaAgreementMigration();
  const key = betaAgreementKey(useAtomValue(userAtom)?.id);
  const isAccepted = useAtomValue(betaAgreementAcceptedAtom);

  function acceptAgreement(): void {
    const record: BetaAgreementRecord = {
      accepted: true,
      timestamp: new Date().toISOString(),
      version: "1.0.0",
    };
    window.localStorage.setItem(key, JSON.stringify(record));
    reread();
  }

  function resetAgreement(): void {
    window.localStorage.removeItem(key);
    reread();
  }

  return { acceptAgreement, resetAgreement, isAccepted };
}
