import { Mail } from "lucide-react";
import { type ReactNode, useState } from "react";
import { LoginMethod } from "../../account/orgAccess";
import { useSwitchSignInMethod, useWorkspace } from "../../account/workspaceQueries";
import { AuthConnection } from "../../stores/vocabulary";
import { ProviderLogo } from "../../ui/ProviderLogo";
import { Toggle } from "../../ui/Toggle";
import { Tooltip, TooltipContent, TooltipTrigger } from "../../ui/Tooltip";
import { PortalCard } from "../common/PortalCard";
import { reportFailure } from "../common/reportFailure";
import { SwitchRow, ThemedLogo } from "../common/SwitchRow";
import { AuthConfirmDialog } from "./AuthConfirmDialog";

interface SignInMethod {
  method: LoginMethod;
  label: string;
  /** As dialogs call it. */
  name: string;
  description: string;
  icon: ReactNode;
}

const SIGN_IN_METHODS: readonly SignInMethod[] = [
  {
    method: LoginMethod.Google,
    name: "Google",
    label: "Google",
    description: "Continue with Google",
    icon: <ProviderLogo provider={AuthConnection.GOOGLE} />,
  },
  {
    method: LoginMethod.Microsoft,
    name: "Microsoft",
    label: "Microsoft",
    description: "Continue with Microsoft",
    icon: <ProviderLogo provider={AuthConnection.MICROSOFT} />,
  },
  {
    method: LoginMethod.Apple,
    name: "Apple",
    label: "Apple",
    description: "Continue with Apple",
    icon: <ProviderLogo provider={AuthConnection.APPLE} />,
  },
  {
    method: LoginMethod.Zoom,
    name: "Zoom",
    label: "Zoom direct sign in",
    description: "Sign in to Quorvane from inside a meeting",
    icon: <ThemedLogo file="zoom-logo.svg" className="size-7" />,
  },
  {
    method: LoginMethod.Teams,
    name: "Teams",
    label: "Teams direct sign in",
    description: "Sign in to Quorvane from inside a meeting",
    icon: <ThemedLogo file="teams-logo.svg" className="size-7" />,
  },
  {
    method: LoginMethod.Otp,
    name: "OTP",
    label: "OTP",
    description: "Email a one-time code to sign in",
    icon: <Mail size={18} aria-hidden />,
  },
];

/** With which somebody can sign in anywhere. The others work only inside a meeting client. */
const GENERAL_METHODS: readonly LoginMethod[] = [
  LoginMethod.Google,
  LoginMethod.Microsoft,
  LoginMethod.Apple,
  LoginMethod.Otp,
];

const leavesOnlySso = (off: readonly string[], next: LoginMethod) =>
  GENERAL_METHODS.includes(next) &&
  GENERAL_METHODS.every((method) => method === next || off.includes(method));

const VERIFY_FIRST_TEXT = "Sign in methods can be turned on after you verify at least one domain.";

interface SignInMethodsCardProps {
  slug: string;
  canManage: boolean;
  hasVerifiedDomain: boolean;
}

export function SignInMethodsCard({ slug, canManage, hasVerifiedDomain }: SignInMethodsCardProps) {
  const record = useWorkspace(slug);
  const update = useSwitchSignInMethod(slug);
  const [toTurnOff, setToTurnOff] = useState<SignInMethod | null>(null);
  const off = record.data?.organization?.disabledLoginMethods ?? [];
  // Each update replaces the whole list: of two at once, one would undo the other.
  const isLocked = !canManage || !hasVerifiedDomain || update.isPending || record.isFetching;
  const save = ({ method }: SignInMethod, isOn: boolean) =>
    update.mutateAsync([method, isOn]).catch(reportFailure("Could not update sign in methods"));

  return (
    <PortalCard title="Sign in methods" className="gap-2 pb-2">
      <ul>
        {SIGN_IN_METHODS.map((entry) => {
          const toggle = (
            <Toggle
              size="lg"
              ariaLabel={entry.label}
              checked={!off.includes(entry.method)}
              disabled={isLocked}
              onChange={(isOn) => (isOn ? void save(entry, true) : setToTurnOff(entry))}
            />
          );
          return (
            <SwitchRow key={entry.method} icon={entry.icon} label={entry.label} detail={entry.description}>
              {hasVerifiedDomain ? toggle : <VerifyFirstTooltip>{toggle}</VerifyFirstTooltip>}
            </SwitchRow>
          );
        })}
      </ul>
      {toTurnOff && (
        <TurnOffSignInMethodDialog
          entry={toTurnOff}
          leavesOnlySso={leavesOnlySso(off, toTurnOff.method)}
          onConfirm={() => save(toTurnOff, false).finally(() => setToTurnOff(null))}
          onClose={() => setToTurnOff(null)}
        />
      )}
    </PortalCard>
  );
}

interface TurnOffSignInMethodDialogProps {
  entry: SignInMethod;
  leavesOnlySso: boolean;
  onConfirm: () => Promise<unknown>;
  onClose: () => void;
}

function TurnOffSignInMethodDialog({
  entry: { method, name },
  leavesOnlySso,
  ...request
}: TurnOffSignInMethodDialogProps) {
  return (
    <AuthConfirmDialog title={`Turn off ${name} sign in?`} confirmLabel="Turn off" {...request}>
      <p>
        People who currently sign in with {name} will be asked to use another method next time they sign in.
      </p>
      {method === LoginMethod.Otp && (
        <p>
          Whoever has no account with one of the others can't sign in then. Require SSO already covers your
          own people.
        </p>
      )}
      {leavesOnlySso && (
        <p>
          Only single sign-on is left then. Members whose address isn't at one of your SSO domains won't be
          able to sign in to the app or this portal.
        </p>
      )}
      <p>Note: Any active users will remain connected.</p>
    </AuthConfirmDialog>
  );
}

function VerifyFirstTooltip({ children }: { children: ReactNode }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the disabled switch cannot take the focus that shows the reason */}
        <span tabIndex={0} className="flex rounded-full *:pointer-events-none">
          {children}
        </span>
      </TooltipTrigger>
      <TooltipContent side="bottom">{VERIFY_FIRST_TEXT}</TooltipContent>
    </Tooltip>
  );
}
