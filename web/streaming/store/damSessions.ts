import { heldRoomAtom } from "../../stores/activityState";
import type { SelectedDamFile } from "../../stores/selectedSource";
import { atom, type PrimitiveAtom, sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";
import { DamType, SourceType } from "../../stores/vocabulary";
import { setPresentedSource } from "./presentationSetters";

function atomFamily<Value>(initial: Value): (damType: DamType) => PrimitiveAtom<Value> {
  const atoms = new Map<DamType, PrimitiveAtom<Value>>();
  return (damType) => {
    const known = atoms.get(damType) ?? atom(initial);
    atoms.set(damType, known);
    return known;
  };
}

/** When a storage provider's token ends, in milliseconds since the epoch. */
export const damTokenExpiryAtomFamily = atomFamily<number | null>(null);

/** The provider has ended the session: the presenter has to connect again. */
export const damAuthFailedAtomFamily = atomFamily(false);

/** Only the held room says which file is presented, so that nothing else can disagree with it. */
function changePresentedFile(change: (file?: SelectedDamFile) => SelectedDamFile | null): void {
  const held = sharedStore.get(heldRoomAtom);
  if (!held) return;
  const damFile = change(held.source?.damFile);
  setPresentedSource(damFile ? { type: SourceType.DAM, damFile } : undefined);
}

const setPresentedAssetId = (assetId: string | null) =>
  changePresentedFile((file) => (assetId ? { name: "", damType: DamType.LOCAL, ...file, assetId } : null));

export const damSessionActions = {
  /** The service sends the expiry as a number or as its text. */
  setTokenExpiry(damType: DamType, expiresAt: number | string | null | undefined): void {
    sharedStore.set(damTokenExpiryAtomFamily(damType), Number(expiresAt) || null);
  },
  setAuthFailed(damType: DamType, hasFailed: boolean): void {
    sharedStore.set(damAuthFailedAtomFamily(damType), hasFailed);
  },
  setActiveDAMAssetId: setPresentedAssetId,
  setMeetingDAMAssetId: setPresentedAssetId,
  setMeetingStreamDamType: (damType: DamType | null): void =>
    changePresentedFile((file) => (damType && file ? { ...file, damType } : null)),
};
export const useDamSessionActions = (): typeof damSessionActions => damSessionActions;

provideSignOutCleaner("damSessions", () => {
  for (const damType of Object.values(DamType)) {
    damSessionActions.setTokenExpiry(damType, null);
    damSessionActions.setAuthFailed(damType, false);
  }
});
