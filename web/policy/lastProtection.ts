import { isPresentationUnderWayAtom } from "../stores/presentation";
import { sharedStore } from "../stores/sharedStore";
import { DialogKind, dialogs } from "../ui/dialogs";
import { changeDelivery, type DeliveryChoice, lossByDelivery } from "./changeDelivery";
import { resolveEntitledSecurityChoice } from "./securityChoice";
import { drmChoiceStore, forensicChoiceStore, securityInputsAtom } from "./securityState";
import {
  DRM_TURNS_ON_BUFFERING_NEXT_TEXT,
  FORENSIC_NEEDS_REAL_TIME_TEXT,
  GUESTS_SIGN_IN_TEXT,
} from "./securityTexts";

const UNPROTECTED_FOR_MS = 12 * 3_600_000;

/** Whether nothing would protect the next presentation, although the workspace has a protection on by default. */
function isBareBy(choice: DeliveryChoice): boolean {
  const inputs = sharedStore.get(securityInputsAtom);
  const { drm, forensic } = resolveEntitledSecurityChoice({ ...inputs, ...choice });
  return !(drm || forensic) && (inputs.drmDefaultOn || inputs.forensicDefaultOn);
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
  /** The choice that turns it off, and what stores that. */
  off: DeliveryChoice;
  apply: () => void;
  /** The other protection. */
  instead: { choice: DeliveryChoice; turnOn: () => void };
}

/**
 * Turns a protection off. Each row that it rules out says to do so, which must not leave pictures bare that the workspace
 * protects by default: the presenter then chooses between the other protection and none.
 */
export function turnOffProtection(
  name: keyof typeof QUESTIONS,
  { off, apply, instead }: LastProtection,
): void {
  const turnOff = () => changeDelivery(off, apply);
  if (!isBareBy(off)) {
    turnOff();
    return;
  }
  const { title, reason, confirmLabel } = QUESTIONS[name];
  dialogs.open(DialogKind.Confirm, {
    title,
    body: `${reason} ${lossByDelivery(instead.choice)}`.trim(),
    cancelLabel: "No protection",
    onDecline() {
      turnOff();
      protectAgainLater();
    },
    confirmLabel,
    onConfirm: instead.turnOn,
  });
}

const QUESTIONS = {
  DRM: {
    title: "Use the forensic watermark instead?",
    reason: `Your organization has DRM on by default. ${FORENSIC_NEEDS_REAL_TIME_TEXT} ${GUESTS_SIGN_IN_TEXT} Your uploaded films are listed again once you turn it off.`,
    confirmLabel: "Use watermark",
  },
  forensic: {
    title: "Use DRM instead?",
    reason: `Your organization has the forensic watermark on by default. ${DRM_TURNS_ON_BUFFERING_NEXT_TEXT} Nothing can be presented in real time while it is on.`,
    confirmLabel: "Use DRM",
  },
} as const;
