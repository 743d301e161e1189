/**
 * Only a test that hangs may reach these. Many start programs such as FFmpeg or a browser, which a busy machine slows
 * down tenfold.
 */
export const TEST_TIMEOUT_MS = 300_000;
/** For one thing that a test waits for. */
export const WAIT_TIMEOUT_MS = 60_000;
