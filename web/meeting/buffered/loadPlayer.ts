/** The player brings hls.js with it, so it is loaded only once a buffered stream is on the stage. */
export const loadPlayer = () => import("../../playback/DAMVideoPlayer");
