import type { PageEvents } from "../../../web/realtime/events/eventTables";
import type { ChannelFaults } from "../channels/channels";
import { cloudControls } from "../cloud/cloudControls";
import type { Fault } from "../core/faults";
import type { RecordedEvent, RecordedRequest } from "../core/recorder";
import { notFound } from "../core/refusal";
import type { AwaitedPerson } from "../meeting/participants";
import type { PersonalPermissions } from "../meeting/permissions";
import type { Mail } from "../people/mailBox";
import type { PlaybackFault } from "../playback/playbackFaults";
import { FILE_PRESENTER } from "../presenters/presenters";
import type { SceneFault } from "../scenes/sceneFaults";
import type { Service } from "../service";
import type { TelemetryKind, TelemetryRecord } from "../telemetry/telemetryRoutes";
import type { FeedFault } from "../updates/releaseFeed";
import { uploadControls } from "../uploads/uploadControls";

/**
 * What scenarios may ask of the running service. Arguments and answers travel as JSON.
 * A `who` is a person's e-mail address, or the id of a person or guest.
 */
export function controlActions(service: Service) {
  const { recorder, faults, people, sessions, mail, channel, telemetry } = service;
  const { seats, participants, book, watching, forensicWatermarks } = service.meetings;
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

    /** The next response rotates this caller's bearer token. */
    rotateBearer: (who: string) => sessions.rotateBearerOf(idOf(who)),
    /** Ends every session, as if it had run out. */
    endSessions: (who: string) => sessions.endAllOf(idOf(who)),
    /** A one-time code that signs this person in. */
    makeSignInCode: (who: string): string => sessions.newCode(idOf(who)),

    /**
     * Breaks the event channel's connections, of everybody when nobody is named. Pages come back by
     * themselves.
     */
    dropConnections(who?: string): number {
      const id = who && idOf(who);
      const concerned = channel.connections().filter((one) => !id || one.caller.id === id);
      for (const connection of concerned) connection.drop();
      return concerned.length;
    },
    /** Refuses new connections to the event channel until switched off again. */
    refuseConnections(isRefusing: boolean) {
      channel.isRefusing = isRefusing;
    },
    listConnections: (): { id: string; callerId: string; query: Record<string, string> }[] =>
      channel.connections().map(({ id, caller, query }) => ({ id, callerId: caller.id, query })),
    /** Sends an event to every page of a caller. */
    sendEvent: (who: string, event: string, payload?: unknown) =>
      channel.sendTo(idOf(who), event as keyof PageEvents, payload as never),

    // ---- media and storage

    ...uploadControls(service, idOf),
    listChannels: (who: string) => service.channels.listOf(idOf(who)),
    /** Replaces the former ones. Requests are refused with `fail`, segments with `failBucket`. */
    setChannelFaults: (who: string, faults: ChannelFaults) =>
      void service.channels.faults.set(idOf(who), faults),
    /** Puts a finished upload into somebody's files; a rendition's name may be a path. */
    addLocalFile: async (who: string, name: string, files: Record<string, string>) => {
      await service.localFiles.add(idOf(who), name, files);
    },
    listLocalFiles: (who: string) => service.localFiles.listOf(idOf(who)),
    /** Makes a file a day older. Pages learn of it with their next list. */
    ageLocalFile(who: string, s3Key: string) {
      const { find, put, bucketOf } = service.localFiles;
      const file = find(idOf(who), s3Key);
      if (!file) throw notFound("There is no such file.");
      put(idOf(who), { ...file, uploadedAt: file.uploadedAt - 86_400_000 }, bucketOf(idOf(who), s3Key));
    },
    /** Connects a bucket without the wizard's checks, and returns the folder that holds its objects. */
    connectOwnBucket(slug: string, bucket: string): string | undefined {
      const workspace = service.workspaces.bySlug(slug);
      if (!workspace) throw notFound(`There is no workspace ${slug}.`);
      const cors = [{ AllowedOrigins: ["*"], AllowedMethods: ["PUT"], AllowedHeaders: ["*"] }];
      service.cloudAccount.saveBucket({
        name: bucket,
        region: "us-east-1",
        policy: "",
        cors: JSON.stringify(cors),
      });
      const ownBucket = {
        bucket,
        region: "us-east-1",
        roleArn: "arn:aws:iam::123456789012:role/TessavonQuorvaneAccess",
        status: "connected" as const,
        lastValidatedAt: new Date().toISOString(),
      };
      return service.ownBuckets.of(service.workspaces.save({ ...workspace, ownBucket }))?.folder;
    },
    ...cloudControls(service, idOf),

    // ---- meetings and presentations

    listSeats: () =>
      seats.all().map(({ userId, roomId, pin, workspaceSlug, drmEnabled, isLive, server, ingest }) => ({
        userId,
        roomId,
        pin,
        workspaceSlug,
        drmEnabled,
        isLive,
        wsUrl: server.wsUrl,
        /** Of a screen that is shared through the buffer. */
        streamId: ingest?.streamId,
      })),
    /** Ends a presentation from outside: "seat-released", "seat-lost" or "superseded". */
    endSeat(who: string, reason: string, cause?: string) {
      const seat = seats.get(idOf(who));
      if (!seat) throw notFound(`${who} holds no seat.`);
      seats.end(seat, { reason, cause });
    },
    /** The media server hangs up on a screen that is shared through it. The seat stays. */
    cutScreenshare(who: string) {
      const stream = seats.get(idOf(who))?.ingest;
      if (!stream) throw notFound(`${who} shares no screen through the buffer.`);
      service.mediaServer.end(stream.streamId);
    },
    /** Shorter than the usual 30 s, for presenters whose signs of life come as much faster. */
    setSeatLife: (lifeMs: number) => seats.setLife(lifeMs),
    /** The next presentation of an account gets the same room as its last one. */
    reuseRooms(isReusing: boolean) {
      seats.isReusingRooms = isReusing;
    },
    /** The codecs that rooms accept from now on, such as "vp9". */
    setRoomCodecs(videoCodecs: string) {
      seats.access.videoCodecs = videoCodecs;
    },
    /** Changes what one person may do in a meeting. */
    setPermissions(meetingId: string, who: string, change: PersonalPermissions) {
      participants.applyChange(meetingId, () => book.changePerson(meetingId, idOf(who), change));
    },
    /** Who is in the host meeting; those who have not opened the application there are awaited. */
    setHostMeeting: (meetingId: string, people: AwaitedPerson[]) =>
      participants.setHostMeeting(meetingId, people),
    /** Refuses the next requests to watch, whatever the rules say. */
    refuseWatch(code: string, error: string, times = 1) {
      watching.forced = { code, error, times };
    },
    /** Lays fields over the responses to watch requests, such as a wrong `pin`; {} ends it. */
    patchWatchAnswers(patch: Record<string, unknown>) {
      watching.answerPatch = patch;
    },
    refuseNextPin: service.meetings.pins.refuseNext,
    presentLive: service.livePresenters.present,
    stopLive: service.livePresenters.leave,
    setForensicWatermarkLife(lifeMs: number) {
      forensicWatermarks.lifeMs = lifeMs;
    },
    /** How long the gateway accepts tokens given out from now on. */
    setGatewayTokenLife(seconds: number) {
      service.gatewayTokens.lifeSeconds = seconds;
    },

    /** Lists a TURN relay, as a real service does. Nothing needs to run there. */
    addRelay: (relay: Service["iceServers"]["turn"][number]) => void service.iceServers.turn.push(relay),

    // ---- file playback

    presentSample: service.presenters.presentSample,
    /** The key of a protected file, in hex, as FFmpeg takes it. */
    contentKeyOf: (who: string, assetId: string) =>
      service.contentKeys.find({ ownerId: idOf(who), assetId })?.secret.toString("hex"),
    controlSample: service.presenters.controlSample,
    stopSample: () => service.presenters.leave(FILE_PRESENTER),
    /** A room's records, oldest first. */
    listPlaybackRecords: (roomId: string) =>
      service.playback.records.history().filter((record) => record.roomId === roomId),
    /** Replaces what goes wrong for one person; {} ends it. */
    setPlaybackFault: (who: string, fault: PlaybackFault) => service.playback.faults.set(idOf(who), fault),

    // ---- 3D scenes

    /** Connects a scene account without the code. */
    connectSceneAccount: (who: string) => service.scenes.accounts.connect(idOf(who)),
    /** Replaces what goes wrong for one person; {} ends it. */
    setSceneFault: (who: string, fault: SceneFault) => service.scenes.faults.set(idOf(who), fault),

    // ---- releases of the desktop app

    latestVersion: () => service.releases.latest(),
    /** Returns the version; without one, the next is published. */
    publishVersion: (version?: string) => service.releases.publish(version),
    withdrawVersion: (version: string) => service.releases.withdraw(version),
    setFeedFault(fault: FeedFault) {
      service.releases.fault = fault;
    },
    /** Package downloads, oldest first. */
    listFeedTransfers: () => service.releases.transfers,

    // ---- what the page reports about itself

    listTelemetry: (kind?: TelemetryKind): TelemetryRecord[] =>
      telemetry.filter((one) => !kind || one.kind === kind),
    forgetTelemetry() {
      telemetry.length = 0;
    },

    /** Plays the deployment of a new build; null goes back to the one that is served. */
    publishBuild(buildId: string | null) {
      service.publishedBuildId = buildId ?? undefined;
    },
  };
}

export type ControlActions = ReturnType<typeof controlActions>;
