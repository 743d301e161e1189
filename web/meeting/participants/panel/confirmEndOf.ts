import { askAboutLoss } from "../../../ui/askAboutLoss";
import type { ParticipantRecord } from "../participantsState";

/** For a host who takes the right to present from people who are live. */
export function confirmEndOf(presenters: readonly Pick<ParticipantRecord, "name">[]): Promise<boolean> {
  const presenter = presenters.map(({ name }) => name || "a participant").join(" and ");
  return askAboutLoss(
    presenters.length > 0 ? { presenter, isPresenting: true, uploads: [] } : null,
    "Take away the permission to present?",
    "Take away",
  );
}
