import type { ParticipantPermissionConfig, PermissionAudience } from "../../../api/types";

/** Who may do something in a meeting, unless a person was given it or lost it by themselves. */
export interface Audiences {
  present: PermissionAudience;
  pin: PermissionAudience;
  draw: PermissionAudience;
}

export const ADMINS_ONLY: Audiences = { present: "admins", pin: "admins", draw: "admins" };

function audienceFromList(list: readonly PermissionAudience[] = ["admins"]): PermissionAudience {
  const inOrder: PermissionAudience[] = ["no-one", "everyone", "admins"];
  return inOrder.find((audience) => list.includes(audience)) ?? "no-one";
}

export const audiencesFromConfig = (config: ParticipantPermissionConfig): Audiences => ({
  present: audienceFromList(config.presentAudience),
  pin: audienceFromList(config.pinAudience),
  draw: audienceFromList(config.drawAudience),
});

export const audiencesToConfig = ({ present, pin, draw }: Audiences) => ({
  pinAudience: [pin],
  drawAudience: [draw],
  presentAudience: [present],
});
