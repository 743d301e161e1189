import { FileBufferMode } from "../../policy/bufferModes";
import { fileBufferModeAtom } from "../../policy/bufferState";
import { shownSourceAtom } from "../../stores/presentation";
import { atom } from "../../stores/sharedStore";
import { autoDetectSettingsAtomRead } from "../../streaming/store/streamingState";

/** The choice can be switched off only for real-time streams. Premiere always is one, and has controls of its own. */
export const isQualityChoiceOfferedAtom = atom(
  (get) => get(fileBufferModeAtom) === FileBufferMode.MANUAL || get(shownSourceAtom)?.type === "premiere",
);

/** The quality follows the source and the connection. */
export const isQualityAutomaticAtom = atom(
  (get) => get(autoDetectSettingsAtomRead) || !get(isQualityChoiceOfferedAtom),
);
