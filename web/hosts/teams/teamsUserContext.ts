import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import { atom, sharedStore } from "../../stores/sharedStore";

export interface TeamsUserContext {
  id?: string;
  /** The sign-in address. That of somebody from outside is no name: "anna_client.com#EXT#@agency.onmicrosoft.com". */
  userPrincipalName: string;
  displayName?: string;
}

const userContextCell = atom<TeamsUserContext | null>(null);
export const teamsUserContextAtom = atom((get) => get(userContextCell));

function setTeamsUserContext(user: TeamsUserContext): void {
  sharedStore.set(userContextCell, user);
  sharedStore.set(hostMeetingUserAtom, { id: user.id, name: user.displayName || user.userPrincipalName });
}

const teamsUserActions = { setTeamsUserContext } as const;

export function useTeamsUserContext(): typeof teamsUserActions {
  return teamsUserActions;
}
