/*
 * What pages expect of a service with several nodes. `docs/deployment.md` says which of it must be checked.
 */

/** Notices of presentations overtake each other, and all arrive by then. */
export const LONGEST_NOTICE_LAG_MS = 10_000;
/** Nearly all arrive by then. For viewers, to whom a longer wait would hide a presentation. */
export const NOTICE_LAG_MS = 5_000;

/** By then a node that has just started knows all sessions and presentations, and its refusals have arrived. */
export const NEW_NODE_MS = 12_000;

/** The service frees a seat without a heartbeat by then. */
export const SEAT_LIFE_MS = 30_000;

/**
 * Whoever stops, or signs out, waits this long for the release of the seat, which goes on by itself. A service that is
 * silent must not keep a video or a session going.
 */
export const SEAT_RELEASE_WAIT_MS = 1_500;
