/** Where the preview of each file stands, in seconds: the next start begins there. */
export const filePositions = new WeakMap<File, number>();
