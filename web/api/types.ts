// Import from the files themselves: this one is about to go.
export type * from "./annotationsApi";
export type * from "./completeHlsUpload";
export type * from "./damApi";
export type * from "./gaConfigApi";
export type * from "./iceServersApi";
export type * from "./meetingApi";
export type * from "./mirisApi";
export type * from "./playbackCookieRequest";
export type * from "./usersApi";
export type * from "./workspacesApi";
