import { useState } from "react";
import { isChoiceMissing, switcherEntries } from "../../account/switcherEntries";
import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { drmActiveAtom } from "../../policy/securityState";
import { userAtom } from "../../stores/identityState";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import { presentingWorkspaceAtom } from "../../stores/workspaceState";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { watermarkTextAtom } from "../../streaming/store/streamingState";
import { Button } from "../../ui/Button";
import { exceptSecondClick } from "../../ui/repeatedClicks";
import { toast } from "../../ui/toast";
import { isDetachedReadyAtom } from "../presenting/detachedPipeline";

/** Of what this account presents from another page or device. */
const roomElsewhereAtom = atom((get) =>
  get(isPresentationUnderWayAtom) ? null : (get(ownPresentationAtom)?.roomId ?? null),
);

/** Only a preview shows the text, in which the last client's name may still stand. */
const hasNoPreviewAtom = atom(
  (get) =>
    get(drmActiveAtom) || get(isDetachedReadyAtom) || get(selectedSourceAtom)?.type === SourceType.Miris,
);
const unseenWatermarkAtom = atom((get) => get(hasNoPreviewAtom) && get(watermarkTextAtom).trim());

/** Above Start: as whom and for whom it presents, with which watermark, and what else it would end. */
export function PresentingFrom() {
  const { workspaces } = useCurrentWorkspace();
  const slug = useAtomValue(presentingWorkspaceAtom).workspaceSlug;
  const user = useAtomValue(userAtom);
  const roomElsewhere = useAtomValue(roomElsewhereAtom);
  const watermark = useAtomValue(unseenWatermarkAtom);
  const entries = switcherEntries(workspaces);
  const organization = entries.find((entry) => entry.slug === slug && entry.type === "org");
  return (
    <>
      {roomElsewhere && <PresentingElsewhere key={roomElsewhere} roomId={roomElsewhere} />}
      <p className="mb-2 truncate text-body-sm text-ink-muted">
        {/* Films that are added before belong to the personal workspace, and aren't listed in the next. */}
        {isChoiceMissing(entries, slug)
          ? "Choose a workspace before you add films"
          : `Presenting as ${user?.name || user?.email}${organization ? ` from ${organization.label}` : ""}`}
      </p>
      {watermark && <p className="mb-2 truncate text-body-sm">Text watermark: “{watermark}”</p>}
    </>
  );
}

function PresentingElsewhere({ roomId }: { roomId: string }) {
  const [isStopping, setStopping] = useState(false);
  async function stop() {
    setStopping(true);
    const { failure } = await ownSeat.releaseListed(roomId);
    setStopping(false);
    if (failure) toast.error("Couldn't stop it", "Please try again.", { group: "stop-elsewhere" });
  }
  return (
    <div className="mb-3 flex items-center gap-3 text-body-sm text-ink-muted">
      <p role="status" className="min-w-0 flex-1">
        You are presenting from another window. A start here ends that presentation.
      </p>
      <Button
        variant="secondary"
        size="sm"
        loading={isStopping}
        onClick={exceptSecondClick(() => void stop())}
      >
        Stop it
      </Button>
    </div>
  );
}
