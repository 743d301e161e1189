import { AuthConnection } from "../stores/vocabulary";

const TYPES: Record<string, string> = {
  [AuthConnection.GOOGLE]: "google",
  [AuthConnection.MICROSOFT]: "microsoft",
  [AuthConnection.APPLE]: "apple",
};

/** How analytics names a sign-in at a provider or at a company's own connection. */
export const signInType = (connection: string): string => TYPES[connection] ?? "sso";
