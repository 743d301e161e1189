import { areRulesCurrentAtom } from "../../policy/missedRules";
import { streamingLoadingAtom } from "../../stores/activityState";
import { isPresentationShownAtom, isSwitchingAtomRead } from "../../stores/presentation";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { ConnectionStatus } from "../../stores/vocabulary";
import type { FilmStart } from "../../streaming/pipelines/pipeline";
import { PresentButton } from "../../ui/PresentButton";
import { combinePipePhases } from "../controls/combinePipePhases";
import { PresentingFrom } from "../controls/PresentingFrom";
import { ProtectionWait } from "../controls/ProtectionWait";
import { pipePhasesAtom } from "../controls/pipePhases";
import { readyPipelineAtom, togglePresenting } from "../presenting/presenting";

const busyPhaseAtom = atom((get) =>
  combinePipePhases([...get(pipePhasesAtom), { pipe: "store", phase: get(streamingLoadingAtom).direction }]),
);

interface PresentFooterProps {
  /** Stops the preview and returns how it stands. */
  holdPreview: () => FilmStart;
}

export function PresentFooter({ holdPreview }: PresentFooterProps) {
  const isPresenting = useAtomValue(isPresentationShownAtom);
  const hasSource = useAtomValue(readyPipelineAtom) !== undefined || isPresenting;
  const phase = useAtomValue(busyPhaseAtom);
  // Until the workspace's settings are applied, a start would leave out the protection that was chosen.
  const isProtectionKnown = useAtomValue(areRulesCurrentAtom);
  return (
    <>
      {!isPresenting && <PresentingFrom />}
      {hasSource && !isPresenting && <ProtectionWait />}
      <PresentButton
        janusState={isPresenting ? ConnectionStatus.Publishing : ConnectionStatus.Disconnected}
        isStreaming={isPresenting}
        isLoading={phase !== null}
        loadingDirection={phase}
        isSwitching={useAtomValue(isSwitchingAtomRead)}
        hasSource={hasSource || phase !== null}
        disabled={!(isPresenting || (hasSource && isProtectionKnown))}
        onClick={() => togglePresenting(holdPreview())}
      />
    </>
  );
}
