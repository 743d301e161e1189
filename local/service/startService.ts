/*
 * Starts the local service: opens the stores in the data folder, builds the areas on them, joins
 * these in one `Service`, registers routes and then listens. Areas get what they need as
 * arguments, so the order of opening follows their dependencies. The page's address is known only
 * once the server listens, so areas opened before that hold a function which reads it. The
 * returned object carries that address and a `stop`, which ends the areas first and gives back the
 * data folder last. A media plane passed in by the caller is used, but not stopped.
 */
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { startBucket } from "../bucket/startBucket";
import { hostPages } from "../hosts/hostPages";
import { type MediaPlane, openMediaPlane } from "../mediaServer/mediaPlane";
import { LocalOrigins } from "../origins";
import { openEventChannel } from "./channel/eventChannel";
import { channelRoutes } from "./channels/channelRoutes";
import { openChannels } from "./channels/channels";
import { browseRoutes } from "./cloud/browseRoutes";
import { openCloud } from "./cloud/cloudArea";
import { credentialPages } from "./cloud/credentialPages";
import { preparationRoutes } from "./cloud/preparationRoutes";
import { reviewRoutes } from "./cloud/reviewRoutes";
import { openStorageConnections } from "./cloud/storageConnections";
import { storageRoutes } from "./cloud/storageRoutes";
import { streamKeyRoutes } from "./cloud/streamKeys";
import { controlRoutes } from "./controls/controlRoutes";
import { claimFolder } from "./core/claimFolder";
import { Faults } from "./core/faults";
import { pageAssetRoutes } from "./core/htmlPage";
import { createHttpServer } from "./core/httpServer";
import { openJsonTables } from "./core/jsonTables";
import { Recorder } from "./core/recorder";
import { openRoughness } from "./core/roughness";
import { newToken } from "./core/secrets";
import { openContentKeys } from "./drm/contentKeys";
import { keySystemScript } from "./drm/keySystemChoice";
import { licenseRoutes } from "./drm/licenseRoutes";
import { protectedPage } from "./drm/protectedPage";
import { openLocalFiles } from "./media/localFiles";
import { mediaRoutes } from "./media/mediaRoutes";
import { openMediaTokens } from "./media/mediaTokens";
import { findLocalFile, openPresentableFiles } from "./media/presentableFiles";
import { gatewayRoutes } from "./meeting/gatewayRoutes";
import { openMeetings } from "./meeting/meetingArea";
import { meetingRoutes } from "./meeting/meetingRoutes";
import { seatRoutes } from "./meeting/seatRoutes";
import { helpPage } from "./pages/helpPage";
import { type SourcePages, servePages } from "./pages/servePages";
import { startPage } from "./pages/startPage";
import { openClientGrants } from "./people/clientGrants";
import { openEmailCodes } from "./people/emailCodes";
import { openMailBox } from "./people/mailBox";
import { mailPage } from "./people/mailPage";
import { openPeople } from "./people/people";
import { preferenceRoutes } from "./people/preferenceRoutes";
import { providerPages } from "./people/providerPages";
import { seed } from "./people/seed";
import { openSessions } from "./people/sessions";
import { signInRoutes } from "./people/signInRoutes";
import { openPlayback } from "./playback/playbackArea";
import { openLivePresenters } from "./presenters/livePresenters";
import { openPresenters } from "./presenters/presenters";
import { presentersPage } from "./presenters/presentersPage";
import { sceneAccountPage } from "./scenes/accountPage";
import { sceneRoutes } from "./scenes/sceneRoutes";
import { openScenes } from "./scenes/scenes";
import { relayDetachedWindows } from "./screenshares/detachedWindows";
import { screenshareRoutes } from "./screenshares/screenshareRoutes";
import type { Service } from "./service";
import { telemetryRoutes } from "./telemetry/telemetryRoutes";
import { feedRoutes } from "./updates/feedRoutes";
import { ReleaseFeed } from "./updates/releaseFeed";
import { updatesPage } from "./updates/updatesPage";
import { uploadRoutes } from "./uploads/uploadRoutes";
import { openUploads } from "./uploads/uploads";
import { cloudConsole } from "./vendors/cloudConsole";
import { supportDesk } from "./vendors/supportDesk";
import { openInvitations } from "./workspaces/invitations";
import { organizationGuard } from "./workspaces/organizationGuard";
import { openOwnBuckets, ownBucketOfKey } from "./workspaces/ownBuckets";
import { workspaceArea } from "./workspaces/workspaceArea";
import { openWorkspaces } from "./workspaces/workspaces";

export interface ServiceOptions {
  /** 0 takes a free one. */
  port: number;
  /** People, sessions, workspaces and mail are kept here. */
  dataDir: string;
  /** The built application, or its public files only when it comes from `openSources`. */
  webRoot: string;
  /**
   * Called once, with the HTTP server, after the routes are registered and before it listens.
   * Without it, `servePages` gets no sources and has `webRoot` to go by.
   */
  openSources?: (server: Server) => Promise<SourcePages>;
  /** Pages made for scenarios. */
  scenarioRoot?: string;
  /** Left running, so that live video goes on over a restart. Without it, the service has one of its own. */
  mediaPlane?: MediaPlane;
  /** The controls for tests hand out sign-in codes, PINs and tokens: false wherever a person uses the service. */
  hasControls?: boolean;
  /** False where `npm start` can't open one: the start page then begins in a browser. */
  hasDesktopWindow?: boolean;
  /** Behaves like several nodes behind a load balancer: a seed, and maybe the troubles to make. See `openRoughness`. */
  rough?: string;
}

/**
 * Derived from what `startService` returns, so a member added there shows up here by itself.
 */
export type LocalService = Awaited<ReturnType<typeof startService>>;

/**
 * Resolves once the service listens and its address is registered. The caller owns the result and
 * has to call `stop`, which also frees the data folder.
 */
export async function startService(options: ServiceOptions) {
  // Claimed before anything in the folder is opened, and given back after the tables are closed.
  const giveBackFolder = claimFolder(options.dataDir);
  const tables = openJsonTables(options.dataDir);
  const recorder = new Recorder();
  const faults = new Faults();
  const people = openPeople(tables);
  const sessions = openSessions(tables, people);
  const mail = openMailBox(tables);
  const workspaces = openWorkspaces(tables, people);
  // Runs before the server listens, so no request can meet the service without these people and
  // workspaces.
  seed(people, workspaces);

  const origins = new LocalOrigins();
  const roughness = openRoughness(options.rough);
  // Created here because areas and routes attach to it; it accepts no connection until `listen`
  // near the end.
  const app = await createHttpServer({ recorder, faults, sessions, origins, roughness });
  const channel = openEventChannel(app.server, { sessions, recorder, origins, roughness });
  // Whether the plane came from the caller matters twice more: for ending live video at the start,
  // and for stopping the plane at the end.
  const mediaPlane = options.mediaPlane ?? openMediaPlane();
  const { gateway, mediaServer } = mediaPlane;
  const localFiles = openLocalFiles(tables, join(options.dataDir, "media"));
  const contentKeys = openContentKeys(tables);
  const files = openPresentableFiles();
  // Local files are one kind among those `files` can find. Their changes are passed on to it, so
  // whoever works with `files` needn't know about this store.
  files.addKind(findLocalFile(localFiles));
  localFiles.onChange(files.noteChange);
  const meetings = openMeetings({ tables, channel, people, workspaces, files, gateway });
  const cloudAccount = cloudConsole(app, tables);
  // Filled in after `listen`, and changed by `publishAt`. Pass it on as `() => origin`: a copy
  // taken during the set-up would keep the value from before the port was known.
  let origin = "";
  const bucketAccess = tables.table<{ secret: string; port?: number }>("bucket");
  // The first start finds no record, so it makes a secret and has no preferred port. Later starts
  // reuse both.
  const { secret, port: preferredPort } = bucketAccess.get("current") ?? { secret: newToken() };
  const bucket = await startBucket({
    root: options.dataDir,
    secret,
    preferredPort,
    // Decides for a page's origin and an object's key. The page must be the application in any
    // case; for a key in a customer's bucket, that customer's cloud account has to allow uploads
    // from the page as well.
    allowsPage(page, key) {
      const customerBucket = ownBucketOfKey(key);
      return (
        origins.isApplication(page) && (!customerBucket || cloudAccount.allowsUploads(customerBucket, page))
      );
    },
  });
  // Written after the start because the bucket may have got another port than the preferred one.
  // The next start then asks for the port that was really used.
  bucketAccess.set("current", { secret, port: bucket.port });

  const presenters = openPresenters({
    origin: () => origin,
    people,
    sessions,
    meetings,
    localFiles,
    contentKeys,
  });
  const storage = openStorageConnections(tables);
  const mediaTokens = openMediaTokens(tables);
  const uploads = openUploads({ tables, bucket, localFiles, channel, contentKeys });
  const channels = openChannels({
    tables,
    bucket,
    contentKeys,
    files,
    folder: join(options.dataDir, "channels"),
    origin: () => origin,
  });
  const service: Service = {
    origin: () => origin,
    origins,
    tables,
    startPage: startPage(app, { people, workspaces, hasDesktopWindow: options.hasDesktopWindow ?? true }),
    recorder,
    faults,
    people,
    sessions,
    clientGrants: openClientGrants(),
    mail,
    emailCodes: openEmailCodes(tables, mail),
    workspaces,
    invitations: openInvitations(tables, { people, workspaces, mail, origin: () => origin }),
    ownBuckets: openOwnBuckets(options.dataDir),
    cloudAccount,
    channel,
    bufferPreferences: tables.table("buffer-preferences"),
    storage,
    cloud: openCloud({
      tables,
      folder: join(options.dataDir, "cloud"),
      origin: () => origin,
      mediaTokens,
      uploads,
      channels,
      channel,
      meetings,
      storage,
    }),
    mediaTokens,
    localFiles,
    files,
    contentKeys,
    bucket,
    uploads,
    gateway,
    mediaServer,
    channels,
    gatewayTokens: { lifeSeconds: 3600 },
    iceServers: { stun: [], turn: [] },
    meetings,
    playback: openPlayback({ tables, channel, meetings, workspaces, files }),
    presenters,
    livePresenters: openLivePresenters({ presenters, gateway, seats: meetings.seats }),
    scenes: openScenes({ tables, channel, meetings, dataDir: options.dataDir }),
    telemetry: [],
    releases: new ReleaseFeed(tables.table("releases"), () => origin),
    // The set sends one event to each person, even one named twice: members a and b with `others`
    // b and c make three events. `others` reaches people who aren't in the member list, such as
    // somebody just removed from it.
    announceWorkspace(workspace, others = []) {
      const concerned = new Set([...workspace.members.map((member) => member.userId), ...others]);
      for (const userId of concerned) channel.sendTo(userId, "workspace-updated", {});
    },
    publishedBuildId: undefined,
  };

  organizationGuard(app, service);
  signInRoutes(app, service);
  providerPages(app, service);
  mailPage(app, service);
  preferenceRoutes(app, service);
  workspaceArea(app, service);
  supportDesk(app, service);
  storageRoutes(app, service);
  mediaRoutes(app, service);
  channelRoutes(app, service);
  // Gives the workspace's id with the folder of its own bucket, or nothing usable when it has
  // none. It doesn't ask who wants to know; the version for preparations below adds that check.
  const customerBucketOf = (workspaceId: string) => {
    const own = service.ownBuckets.of(workspaces.byId(workspaceId));
    return own && { workspaceId, folder: own.folder };
  };
  uploadRoutes(app, { ...service, customerBucketOf });
  browseRoutes(app, service);
  credentialPages(app, service);
  reviewRoutes(app, service);
  streamKeyRoutes(app, service);
  preparationRoutes(app, {
    ...service,
    // Takes the person first, unlike the function of the same name outside, which it calls at the
    // end. An unknown workspace or one without this person as a member ends the chain early, so
    // the folder is given to members alone.
    customerBucketOf(userId, organizationId) {
      const workspace = workspaces.byId(organizationId);
      return workspace && workspaces.membershipOf(workspace, userId) && customerBucketOf(organizationId);
    },
  });
  service.playback.faults.interceptMedia(app, sessions);
  presentersPage(app, service);
  protectedPage(app, service);
  await licenseRoutes(app, service);
  seatRoutes(app, service);
  sceneRoutes(app, service);
  sceneAccountPage(app, service);
  screenshareRoutes(app, service);
  relayDetachedWindows(channel);
  meetingRoutes(app, service);
  gatewayRoutes(app, service);
  telemetryRoutes(app, service);
  feedRoutes(app, service.releases, options.webRoot);
  updatesPage(app, service.releases, service.startPage);
  hostPages(app, service);
  helpPage(app);
  pageAssetRoutes(app);
  // Controls are on unless the caller says false. Then their routes aren't registered at all, and
  // a request for one gets 404.
  if (options.hasControls ?? true) controlRoutes(app, service);
  await servePages(app, {
    webRoot: options.webRoot,
    sources: await options.openSources?.(app.server),
    scenarioRoot: options.scenarioRoot,
    // A function, because `publishedBuildId` can change on the `service` object while the service
    // runs; a plain value would stay undefined.
    publishedBuildId: () => service.publishedBuildId,
    headScript: keySystemScript,
  });

  channel.requireHandlers();
  // A plane opened by this call can't carry video from an earlier run, so whatever the stored
  // meetings still hold as live is over. With the caller's plane it may still be running and is
  // left alone.
  if (!options.mediaPlane) meetings.endLiveVideo();
  // Recovery happens before requests can arrive, but what it found is resumed only after `origin`
  // is set, since the cloud area reads the address through its function.
  const resumePreparations = await service.cloud.preparations.recover();
  await app.listen({ port: options.port, host: "127.0.0.1" });
  origin = `http://localhost:${(app.server.address() as AddressInfo).port}`;
  // The mark as application is what `allowsPage` of the bucket asks for; without it, the page
  // couldn't upload.
  origins.add(origin, { isApplication: true });
  resumePreparations();

  return {
    /** The URL of the page, such as "http://localhost:4400". */
    get origin() {
      // A getter, so that callers see the new address after `publishAt`; a plain property would
      // keep the first.
      return origin;
    },
    /** Names the server in front of this one, at which people open the page. */
    publishAt(url: string) {
      // From here on links are made with the new address. The earlier one isn't taken out of
      // `origins`, so pages opened there go on working.
      origin = url;
      origins.add(url, { isApplication: true });
    },
    origins,
    startPage: service.startPage,
    /** The media gateway, started by this if it doesn't run yet. */
    gateway: gateway.get,
    // Ends what uses the media, the bucket and the tables before these themselves. Closing the
    // tables earlier would take them away from areas that are still finishing.
    async stop() {
      service.livePresenters.stop();
      await service.presenters.stop();
      await service.cloud.preparations.stop();
      service.meetings.stop();
      app.server.close();
      // Started but not awaited yet: the connections are cut on the next line, and waiting for the
      // channel before that could mean waiting for clients to leave.
      const channelStopped = channel.stop();
      // Browsers open connections in advance; unused ones would hold the end up for a minute.
      app.server.closeAllConnections();
      await channelStopped;
      await app.close();
      await bucket.stop();
      // The caller's plane stays up, so its live video survives until the next start.
      if (!options.mediaPlane) await mediaPlane.stop();
      tables.close();
      giveBackFolder();
    },
  };
}
