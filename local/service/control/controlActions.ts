import type { Fault } from "../core/faults";
import type { RecordedEvent, RecordedRequest } from "../core/recorder";
import { notFound } from "../core/refusal";
import type { Mail } from "../people/mailBox";
import type { Service } from "../service";

/**
 * What scenarios may ask of the running service. Arguments and answers travel as JSON.
 * A `who` is a person's e-mail address, or the id of a person or guest.
 */
export function controlActions(service: Service) {
  const { recorder, faults, people, sessions, mail, channel } = service;
  const idOf = (who: string) => people.byEmail(who)?.id ?? who;

  return {
    /** Latest first; of everybody when no address is given. */
    listMail: (to?: string): Mail[] => mail.list(to),

    /** The latest sign-in code sent to the address. */
    readCode(email: string): string {
      const code = mail.list(email).find((one) => one.code)?.code;
      if (!code) throw notFound(`No code was sent to ${email}.`);
      return code;
    },
    /** The latest link sent to the address, such as an invitation's. */
    readLink(email: string): string {
      const link = mail.list(email).find((one) => one.link)?.link;
      if (!link) throw notFound(`No link was sent to ${email}.`);
      return link;
    },

    /** Requests to the API since the last `forget`; a "*" at the path's end stands for any rest. */
    listRequests: (path = "*"): RecordedRequest[] =>
      recorder.requests.filter((one) =>
        path.endsWith("*") ? one.path.startsWith(path.slice(0, -1)) : one.path === path,
      ),
    /** Events of the channel, both directions. */
    listEvents: (event?: string): RecordedEvent[] =>
      recorder.events.filter((one) => !event || one.event === event),
    forget: () => recorder.clear(),

    /** Makes trouble for the next requests to a path. */
    fail: (fault: Fault) => faults.add(fault),
    stopFailing: () => faults.clear(),

    /** The next answer hands this caller a new bearer. */
    rotateBearer: (who: string) => sessions.rotateBearerOf(idOf(who)),
    /** Ends every session, as if it had run out. */
    endSessions: (who: string) => sessions.endAllOf(idOf(who)),
    /** A one-time code that signs this person in. */
    makeSignInCode: (who: string): string => sessions.newCode(idOf(who)),

    /** Breaks the event channel's connections, of everybody when nobody is named. Pages come back by themselves. */
    dropConnections(who?: string): number {
      const id = who && idOf(who);
      const concerned = channel.connections().filter((one) => !id || one.caller.id === id);
      for (const connection of concerned) connection.drop();
      return concerned.length;
    },
    /** Refuses new connections to the event channel until told otherwise. */
    refuseConnections(isRefusing: boolean) {
      channel.isRefusing = isRefusing;
    },
    listConnections: (): { id: string; callerId: string; query: Record<string, string> }[] =>
      channel.connections().map(({ id, caller, query }) => ({ id, callerId: caller.id, query })),
    /** Sends an event to every page of a caller. */
    sendEvent: (who: string, event: string, payload?: unknown) => channel.sendTo(idOf(who), event, payload),

    /** Plays the deployment of a new build; null goes back to the one that is served. */
    publishBuild(buildId: string | null) {
      service.publishedBuildId = buildId ?? undefined;
    },
  };
}

export type ControlActions = ReturnType<typeof controlActions>;
