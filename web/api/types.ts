import type { SourceMediaDescriptor } from "../stores/sourceMedia";
import type { DamItemType, DamType, PlaybackMode, PrepareStatus, StreamMode } from "../stores/vocabulary";

// Times are milliseconds since the epoch unless a name says otherwise.

// ---- people and workspaces

export type WorkspaceType = "personal" | "org";

export interface WorkspaceOrganization {
  id: string;
  name: string;
  slug: string;
  /** "active", "pending_setup" while the owner has not finished its setup, or a newer state. */
  status: string;
  disabledLoginMethods?: string[];
}

export interface WorkspaceListEntry {
  slug: string;
  type: WorkspaceType;
  label: string;
  /** "owner", "admin", "member", or null in the personal workspace. */
  role: string | null;
  status: string;
  canPublish: boolean;
  landing?: string | null;
  organization?: WorkspaceOrganization | null;
}

export interface WorkspaceRecord {
  type: WorkspaceType;
  slug: string;
  organization: WorkspaceOrganization | null;
  membership?: { role: string } | null;
  capabilities?: { canManage?: boolean; portal?: string[]; roles?: string[] } | null;
}

export interface NewWorkspace {
  name: string;
  slug: string;
}

export interface WorkspaceSettingsChange {
  name?: string;
  slug?: string;
  disabledLoginMethods?: string[];
}

export interface WorkspaceMember {
  userId: string;
  email: string;
  name: string;
  role: string;
  portalRoles: string[];
  sso?: boolean;
  lastActiveAt?: string | number | null;
  createdAt: string | number;
  blockedAt?: string | number | null;
}

export interface PendingInvite {
  id: string;
  email: string;
  createdAt: string | number;
  portalRoles?: string[];
}

export interface MemberList {
  members: WorkspaceMember[];
  pendingInvites: PendingInvite[];
}

export interface NewInvitation {
  email: string;
  role: "admin" | "member";
  portalRoles?: string[];
}

export interface InvitationPreview {
  status: string;
  orgName: string;
  invitedEmail: string;
  inviterName?: string | null;
}

export interface DnsRecord {
  type: string;
  name: string;
  value: string;
}

export interface SsoDomain {
  id: string;
  domain: string;
  status: "pending" | "verified" | "failed";
  lastCheckResult?: string | null;
  enforced: boolean;
  autoJoin: boolean;
  record?: DnsRecord | null;
}

export type SsoDomainPreview = Pick<SsoDomain, "domain" | "record">;
export type SsoDomainChange = Partial<Pick<SsoDomain, "enforced" | "autoJoin">>;

export type UsageRange = "7d" | "30d" | "90d" | "cycle";

export interface TransferPoint {
  date: string;
  uploadBytes: number;
  downloadBytes: number;
}

export interface MemberUsageRow {
  userId: string;
  name: string;
  email: string;
  publisherHours: number;
  dataUpBytes: number;
  dataDownBytes: number;
  sessions: number;
}

export interface WorkspaceUsage {
  totals: {
    publisherHours: number;
    dataUpBytes: number;
    dataDownBytes: number;
    activePublishers: number;
    uniqueParticipants: number;
  };
  hasAnyUsage: boolean;
  publishHoursSeries: { date: string; hours: number }[];
  dataSeries: TransferPoint[];
  members: MemberUsageRow[];
}

/** One person's own usage, in the personal workspace or as a member of an organisation. */
export interface PersonalUsage {
  gbReceivedByViewers: number;
  gbSentAsPublisher: number;
  minutesPublished: number;
  minutesWatchedByViewers: number;
}

export interface ByoS3Setup {
  bucket: string;
  region: string;
  pathPrefix?: string;
}

export interface ByoS3Config extends ByoS3Setup {
  roleArn: string;
}

export interface ByoS3ConfigRecord {
  status: string;
  bucket?: string | null;
  region?: string | null;
  pathPrefix?: string | null;
  roleArn?: string | null;
  externalId?: string | null;
  lastValidatedAt?: string | number | null;
}

export interface ByoS3Policies {
  tessavonAccountId: string;
  externalId: string;
  trustPolicy: string;
  permissionsPolicy: string;
  bucketPolicy: string;
}

export interface ByoS3TestResult {
  ok: boolean;
  stages: { key: string; status: string }[];
  failure?: { title: string; detail: string; hint?: string };
}

// ---- how presentations are delivered and protected

export type ServerFileBufferMode = "s3" | "no_cache" | "never";
export type ServerScreenshareBufferMode = "buffer" | "never";

export interface BufferPreferences {
  fileBufferMode?: ServerFileBufferMode | null;
  appWindowBufferMode?: ServerScreenshareBufferMode | null;
}

export type DrmDefault = "off" | "software" | "always" | "hardware" | "hardware_always";
export type ForensicWatermarkDefault = "off" | "on" | "always";
export type GuestAccessDefault = "anyone" | "account" | "sso";

/** A workspace's defaults for new presentations. An absent integration flag counts as true. */
export interface FeatureDefaults {
  fileBufferDefault?: ServerFileBufferMode;
  screenshareBufferDefault?: ServerScreenshareBufferMode;
  drmDefault?: DrmDefault;
  forensicWatermarkDefault?: ForensicWatermarkDefault;
  guestAccessDefault?: GuestAccessDefault;
  boxEnabled?: boolean;
  frameioEnabled?: boolean;
  iconikEnabled?: boolean;
  flowptEnabled?: boolean;
  premiereEnabled?: boolean;
  studioEnabled?: boolean;
}

// ---- meetings and the publisher's seat

export interface DamSeatOptions {
  damType: DamType;
  assetId: string;
  metadataDuration?: number;
  playbackState?: { action: string; videoTime: number };
  [field: string]: unknown;
}

export interface MirisSeatOptions {
  assetId: string;
  sharedOrientationControl?: boolean;
}

export type SeatSource = "desktop" | "meeting-room";

/** The request for the publisher's seat. */
export interface PublisherSeatLock {
  /** Absent for a presentation that the desktop engine sends. */
  streamType?: StreamMode;
  damOptions?: DamSeatOptions;
  mirisOptions?: MirisSeatOptions;
  sourceType?: string;
  source: SeatSource;
  forensicWatermarkEnabled: boolean;
  drmEnabled?: boolean;
  drmHardware?: boolean;
  organizationId?: string | null;
  workspaceSlug?: string | null;
  /** Only after the presenter agreed to stop a stream of the same account in another workspace. */
  confirmCrossWorkspaceSupersede?: true;
}

export interface SeatServer {
  /** The media gateway's WebSocket URL. */
  wsUrl: string;
  ipPublic?: string;
  [field: string]: unknown;
}

export interface PublisherSeat {
  video_room_id: number | string;
  pin?: number | string;
  server: SeatServer;
  meetingWithRoles: { meetingId: string; [field: string]: unknown }[];
  stream_id?: string;
  whip_token?: string;
  forensic_watermark_enabled?: boolean;
  drm_effective?: boolean;
}

export interface ParticipantFilter {
  pType?: string;
  search?: string;
  limit?: number | null;
  offset?: number | null;
}

export interface ParticipantRecord {
  id?: string;
  name?: string;
  [field: string]: unknown;
}

export interface ParticipantPage {
  data: ParticipantRecord[];
  total: number;
}

export interface MeetingParticipants {
  viewers: ParticipantPage;
  publishers: ParticipantPage;
  awaiting: ParticipantPage;
}

export type PermissionAudience = "everyone" | "admins" | "no-one";

export interface ParticipantPermissionConfig {
  pinAudience: PermissionAudience[];
  drawAudience: PermissionAudience[];
  presentAudience?: PermissionAudience[];
}

export interface ParticipantPermissions {
  permissionRole: string;
  canPinStream: boolean;
  canDraw: boolean;
  canPresent: boolean;
}

export interface ForensicWatermark {
  /** Base64 or a data URL. */
  content: string;
  contentType?: string;
  expiresAt?: string | number;
  timelineHash?: string;
  providerWatermarkId?: string;
}

export interface IceServers {
  stun: { urls: string | string[] }[];
  turn: { urls: string | string[]; username: string; credential: string }[];
}

export interface GaConfig {
  /** The anycast address of the gateway's accelerated route, or null when there is none. */
  gaAnycastIp: string | null;
}

// ---- cloud storage and presented files

export interface DamConnectionStatus {
  authenticated: boolean;
  needsRefresh: boolean;
  expiresAt: number | string | null;
}

export interface DamRefreshResult {
  success: boolean;
  expiresAt: number | string | null;
  damSessionToken?: string;
}

export interface DamExchangeResult extends DamRefreshResult {
  damType: DamType;
}

export interface DamConnectResult {
  success: boolean;
  sessionId: string;
}

export interface DamAccount {
  email: string;
  account_id: string;
  [field: string]: unknown;
}

/** An account, workspace, project, folder or file of a provider; `type` tells the last two apart. */
export interface DamItem {
  id: string;
  name: string;
  type?: DamItemType;
  /** The caller's in an account. */
  roles?: string[];
  /** Only of a project. */
  rootFolderId?: string;
  /** Only of a project. */
  workspaceId?: string;
  childFileCount?: number;
  childFolderCount?: number;
  /** Of a file, in any buffer mode; absent counts as not prepared. */
  status?: PrepareStatus;
  thumbnailUrl?: string | null;
  /** Seconds. */
  duration?: number | null;
  /** Bytes. */
  fileSize?: number | null;
  /** A date as text. */
  createdAt?: string;
  /** When the prepared copy is removed. */
  expiresAt?: number | null;
}

export interface DamPage<Item = DamItem> {
  data: Item[];
  /** The cursor of the next page. */
  next: string | null;
}

export interface PresentCheckRequest {
  damType: DamType;
  assetId: string;
  drmEnabled?: boolean;
  forensicWatermarkEnabled?: boolean;
  organizationId?: string | null;
  workspaceSlug?: string | null;
}

export interface PresentCheckResult {
  allowed: boolean;
  code?: string;
  reason?: string;
  message?: string;
}

export type PreparedFilesMode = "s3" | "mediapackage";

export interface PreparedDamFile {
  assetId: string;
  name: string;
  damType: DamType;
  thumbnailUrl?: string | null;
  /** Seconds. */
  duration?: number | null;
  fileSize?: number | null;
  createdAt?: string | number;
  expiresAt?: number;
  mediaPackageChannelId?: string;
  playbackMode?: PlaybackMode;
  isCustomerBucket?: boolean;
  drmProtected?: boolean;
  drmConfig?: Record<string, unknown>;
}

/** An image or other file that somebody attached to a comment in a review tool. */
export interface SourceAnnotationAttachment {
  id: string;
  name: string;
  /** An image that the service can fetch; others open only in the tool. */
  viewable: boolean;
}

/** A timed comment of a review tool. */
export interface SourceAnnotation {
  id: string;
  mediaTimeSec: number;
  author?: string;
  /** A date as text. */
  createdAt?: string;
  text?: string;
  attachments: SourceAnnotationAttachment[];
}

export interface SourceAnnotations {
  annotations: SourceAnnotation[];
  /** Comments without a media time, which cannot be shown. */
  untimed: number;
}

/** The response to a drawing that was saved in a review tool. */
export interface SavedAnnotation {
  /** Where the note stands in the tool. */
  noteUrl: string;
  attachmentUploaded: boolean;
}

export interface LocalFileRecord {
  /** The file's storage key and its identity. */
  s3Key: string;
  name: string;
  /** Bytes. */
  size?: number | null;
  /** Seconds. */
  duration?: number | null;
  thumbnailUrl?: string | null;
  vttUrl?: string | null;
  uploadedAt: number;
  isPrepared: boolean;
  transcodingStatus?: string | null;
  /** False says that the file was uploaded with DRM off; absent says nothing. */
  drmProtected?: boolean;
  localFilePath?: string | null;
  playbackMode?: PlaybackMode;
  isCustomerBucket?: boolean;
}

export interface PreviewUrl {
  url: string;
  mode: PlaybackMode;
  cookieExpiresAt: number | null;
  resourcePath: string | null;
}

/** The media cookie that a response has set, as far as the page can know it. */
export interface PlaybackCookieGrant {
  expiresAt?: number | string | null;
  resourcePaths: string[];
  token?: string | null;
}

export interface HlsUploadPlan {
  assetId: string;
  fileName: string;
  fileSize: number;
  /** Seconds. */
  sourceDuration: number;
  /** Seconds, to six decimals. */
  segmentDurations: number[];
  firstStartTime: number;
  pdtAnchorEpochMs: number;
}

export interface HlsPlanResult {
  /** Confirmed segments as a range list, such as "0-4,7". */
  confirmed?: string;
  sealed?: boolean;
}

export type PresignedUrls = Record<string, { uploadUrl: string; fileUrl: string }>;

export interface HlsSegmentsConfirmation {
  assetId: string;
  segments: { index: number; durationSec: number; bytes: number }[];
  anchor?: number;
}

export interface HlsSegmentsResult {
  rejected: { index: number; reason: string }[];
}

export type UploadedSourceMedia = SourceMediaDescriptor & { videoTranscoded?: boolean };

export interface HlsUploadCompletion {
  assetId: string;
  totalSegments: number;
  /** Seconds. */
  duration: number;
  fileName: string;
  fileSize: number;
  drmEnabled?: boolean;
  socketId?: string;
  sourceMedia?: UploadedSourceMedia | null;
}

export interface HlsUploadResult {
  s3Key: string;
  isCustomerBucket?: boolean;
  playbackMode?: PlaybackMode;
}

export interface DrmKeyGrant {
  eligible: boolean;
  /** For each key system the signalling lines of the playlist, in Base64. */
  hlsSignaling?: Partial<Record<"widevine" | "fairplay" | "playready", { media: string }>>;
  encryptVia?: string;
}

// ---- streamed 3D scenes

export interface MirisOAuthStart {
  user_code: string;
  verification_uri: string;
  /** Seconds between two polls. */
  interval: number;
}

export interface MirisOAuthPoll {
  status: "connected" | "pending" | "denied" | "expired";
  error?: string;
}

export interface MirisAsset {
  id: string;
  name: string;
  state: string;
  thumbnail_url?: string | null;
  is_published?: boolean;
}

export interface MirisAssetPage {
  items: MirisAsset[];
  next_cursor: string | null;
}

export interface MirisViewerKey {
  viewerKey: string;
  assetId: string;
}
