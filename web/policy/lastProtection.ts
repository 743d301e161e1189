import { isPresentationUnderWayAtom, pipelineStatesAtom } from "../stores/presentation";
import type { PipelineName } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { DialogKind, dialogs } from "../ui/dialogs";
import { type DeliveryChoice, lossByDelivery } from "./changeDelivery";
import { resolveEntitledSecurityChoice } from "./securityChoice";
import { drmChoiceStore, forensicChoiceStore, securityInputsAtom } from "./securityState";
import {
  DRM_TURNS_ON_BUFFERING_NEXT_TEXT,
  FORENSIC_NEEDS_REAL_TIME_TEXT,
  GUESTS_SIGN_IN_TEXT,
} from "./securityTexts";

const UNPROTECTED_FOR_MS = 12 * 3_600_000;
const WITHOUT_DRM: readonly PipelineName[] = ["engine", "browser", "scene"];

/** Whether nothing would protect the next presentation, although the workspace has a protection on by default. */
function isBareBy(choice: DeliveryChoice): boolean {
  const inputs = sharedStore.get(securityInputsAtom);
  const { drm, forensic } = resolveEntitledSecurityChoice({ ...inputs, ...choice });
  return !(drm || forensic) && (inputs.drmDefaultOn || inputs.forensicDefaultOn);
}

/** What waits for Start can't carry DRM. What is live may be about to be replaced by a film. */
function isDrmRuledOut(): boolean {
  const states = sharedStore.get(pipelineStatesAtom);
  return WITHOUT_DRM.some((name) => {
    const stateAtom = states.get(name);
    return stateAtom !== undefined && sharedStore.get(stateAtom) === "ready";
  });
}

let protectingAgain: ReturnType<typeof setInterval> | undefined;

/** A page can stay open for days, and what is presented without protection today says nothing of tomorrow's films. */
function protectAgainLater(): void {
  const endsAt = Date.now() + UNPROTECTED_FOR_MS;
  clearInterval(protectingAgain);
  // One long timer would stand still while the computer sleeps.
  protectingAgain = setInterval(() => {
    if (Date.now() < endsAt || sharedStore.get(isPresentationUnderWayAtom)) return;
    clearInterval(protectingAgain);
    for (const store of [drmChoiceStore, forensicChoiceStore]) store.forgetEveryOff();
  }, 60_000);
}

interface LastProtection {
  /** The choice that turns it off, and what applies that. */
  off: DeliveryChoice;
  turnOff: () => void;
  /** The other protection. */
  instead: { choice: DeliveryChoice; turnOn: () => void };
}

/**
 * Turns a protection off. Each row that it rules out says to do so, which must not leave pictures bare that the workspace
 * protects by default: the presenter then chooses between the other protection and none.
 */
export function turnOffProtection(name: "DRM" | "forensic", { off, turnOff, instead }: LastProtection): void {
  if (!isBareBy(off)) {
    turnOff();
    return;
  }
  const presentBare = () => {
    turnOff();
    protectAgainLater();
  };
  const loss = lossByDelivery(instead.choice);
  const answers = { cancelLabel: "No protection", onDecline: presentBare, onConfirm: instead.turnOn };
  if (name === "DRM") {
    dialogs.open(DialogKind.Confirm, {
      title: "Use the forensic watermark instead?",
      body: `Your organization has DRM on by default. ${FORENSIC_NEEDS_REAL_TIME_TEXT} ${GUESTS_SIGN_IN_TEXT} ${loss} Your uploaded films are listed again once you turn it off.`,
      confirmLabel: "Use watermark",
      ...answers,
    });
  } else if (isDrmRuledOut()) {
    dialogs.open(DialogKind.Confirm, {
      title: "Present without protection?",
      body: "Your organization has the forensic watermark on by default, and DRM can't protect what you have selected.",
      confirmLabel: "No protection",
      variant: "destructive",
      onConfirm: presentBare,
    });
  } else {
    dialogs.open(DialogKind.Confirm, {
      title: "Use DRM instead?",
      body: `Your organization has the forensic watermark on by default. ${DRM_TURNS_ON_BUFFERING_NEXT_TEXT} Nothing can be presented in real time while it is on. ${loss}`,
      confirmLabel: "Use DRM",
      ...answers,
    });
  }
}
