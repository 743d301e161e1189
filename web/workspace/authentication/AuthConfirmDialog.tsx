import type { ComponentProps } from "react";
import { ConfirmRequestDialog } from "../common/PortalDialog";

/** Asks before a change of how people sign in. */
export function AuthConfirmDialog(props: ComponentProps<typeof ConfirmRequestDialog>) {
  return <ConfirmRequestDialog {...props} />;
}
