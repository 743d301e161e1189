/** Counts for everybody on this machine until the first person signs in. */
export const BETA_AGREEMENT_LEGACY_KEY = "beta-agreement-accepted";
export const BETA_AGREEMENT_USER_KEY_PREFIX = `${BETA_AGREEMENT_LEGACY_KEY}:user:`;

export interface BetaAgreementRecord {
  accepted: true;
  timestamp: string;
  version: "1.0.0";
}

type RecordStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

export function betaAgreementKey(userId: string | undefined): string {
  return userId ? BETA_AGREEMENT_USER_KEY_PREFIX + userId : BETA_AGREEMENT_LEGACY_KEY;
}

function isAcceptedRecord(stored: string | null): boolean {
  if (!stored) return false;
  try {
    return (JSON.parse(stored) as Partial<BetaAgreementRecord> | null)?.accepted === true;
  } catch {
    return false;
  }
}

export function isAcceptedBy(userId: string | undefined, storage: RecordStorage): boolean {
  return [betaAgreementKey(userId), BETA_AGREEMENT_LEGACY_KEY].some((key) =>
    isAcceptedRecord(storage.getItem(key)),
  );
}

/** Makes the record without a person the person's own; returns whether anything changed. */
export function migrateBetaAgreement(userId: string, storage: RecordStorage): boolean {
  try {
    const legacy = storage.getItem(BETA_AGREEMENT_LEGACY_KEY);
    if (legacy === null || !isAcceptedRecord(legacy)) return false;
    const ownKey = betaAgreementKey(userId);
    if (!isAcceptedRecord(storage.getItem(ownKey))) storage.setItem(ownKey, legacy);
    storage.removeItem(BETA_AGREEMENT_LEGACY_KEY);
    return true;
  } catch {
    return false;
  }
}
