import type { IceServers } from "../../web/api/iceServersApi";
import type { BufferPreferences } from "../../web/api/usersApi";
import type { Bucket } from "../bucket/startBucket";
import type { GatewayAccess } from "../gateway/gatewayAccess";
import type { MediaServer } from "../mediaServer/openMediaServer";
import type { LocalOrigins } from "../origins";
import type { EventChannel } from "./channel/eventChannel";
import type { Channels } from "./channels/channels";
import type { Cloud } from "./cloud/cloudArea";
import type { StorageConnections } from "./cloud/storageConnections";
import type { Faults } from "./core/faults";
import type { JsonTables, Table } from "./core/jsonTables";
import type { Recorder } from "./core/recorder";
import type { ContentKeys } from "./drm/contentKeys";
import type { LocalFiles } from "./media/localFiles";
import type { MediaTokens } from "./media/mediaTokens";
import type { PresentableFiles } from "./media/presentableFiles";
import type { Meetings } from "./meeting/meetingArea";
import type { StartPage } from "./pages/startPage";
import type { ClientGrants } from "./people/clientGrants";
import type { EmailCodes } from "./people/emailCodes";
import type { MailBox } from "./people/mailBox";
import type { People } from "./people/people";
import type { Sessions } from "./people/sessions";
import type { Playback } from "./playback/playbackArea";
import type { LivePresenters } from "./presenters/livePresenters";
import type { Presenters } from "./presenters/presenters";
import type { Scenes } from "./scenes/scenes";
import type { TelemetryRecord } from "./telemetry/telemetryRoutes";
import type { ReleaseFeed } from "./updates/releaseFeed";
import type { Uploads } from "./uploads/uploads";
import type { CloudAccount } from "./vendors/cloudConsole";
import type { Invitations } from "./workspaces/invitations";
import type { OwnBuckets } from "./workspaces/ownBuckets";
import type { Workspace, Workspaces } from "./workspaces/workspaces";

/** What the areas of the service share. Each keeps its own rules and offers them here. */
export interface Service {
  /** The page's URL, without a slash at the end. */
  origin(): string;
  origins: LocalOrigins;
  /** What outlives the process. */
  tables: JsonTables;
  startPage: StartPage;
  recorder: Recorder;
  faults: Faults;
  people: People;
  sessions: Sessions;
  clientGrants: ClientGrants;
  mail: MailBox;
  emailCodes: EmailCodes;
  workspaces: Workspaces;
  invitations: Invitations;
  ownBuckets: OwnBuckets;
  /** A customer's, where their own bucket lies. */
  cloudAccount: CloudAccount;
  bufferPreferences: Table<BufferPreferences>;
  storage: StorageConnections;
  cloud: Cloud;
  mediaTokens: MediaTokens;
  localFiles: LocalFiles;
  /** Of every kind of storage. */
  files: PresentableFiles;
  contentKeys: ContentKeys;
  bucket: Bucket;
  uploads: Uploads;
  /** MediaPackage channels; `channel` is the event channel. */
  channels: Channels;
  gateway: GatewayAccess;
  mediaServer: MediaServer;
  gatewayTokens: { lifeSeconds: number };
  /** None by itself: on one machine every candidate is a host's own. */
  iceServers: IceServers;
  meetings: Meetings;
  playback: Playback;
  presenters: Presenters;
  livePresenters: LivePresenters;
  scenes: Scenes;
  telemetry: TelemetryRecord[];
  releases: ReleaseFeed;
  channel: EventChannel;
  /** Notifies the workspace's members, and `others`, that it changed. */
  announceWorkspace(workspace: Workspace, others?: string[]): void;
  /** Reported instead of the build's own id, to simulate a new deployment. */
  publishedBuildId: string | undefined;
}
