/** FFmpeg's worker imports this in place of the core's own script. */
export default async function loadCore(options) {
  const { default: createFFmpegCore } = await import("./ffmpeg-core.js");
  return patchCore(await createFFmpegCore(options));
}

/** Up to this size, a file's buffer grows fast and is used again. */
const MAX_SEGMENT_BYTES = 64 * 1024 ** 2;

export function patchCore(core) {
  restoreStackAfterCommands(core);
  avoidFileCopies(core.FS);
  return core;
}

/**
 * The core ends every command by throwing out of WebAssembly, which leaves the command's frames on its small
 * stack. After 25 to 120 commands the stack overflows into other data, and the core crashes with "memory access
 * out of bounds".
 */
function restoreStackAfterCommands(core) {
  // stackSave and stackRestore, as @ffmpeg/core 0.12.10 names them. Look them up again when it is upgraded.
  const { Da: stackSave, Ea: stackRestore } = core.asm;
  const { exec } = core;
  core.exec = (...args) => {
    const stack = stackSave();
    try {
      return exec(...args);
    } finally {
      stackRestore(stack);
    }
  };
}

/**
 * The in-memory file system grows a file by an eighth at a time, so that it writes a segment about ten times,
 * each time into fresh pages. That costs more than FFmpeg's whole remux.
 */
function avoidFileCopies(FS) {
  const { MEMFS } = FS.filesystems;
  const { expandFileStorage } = MEMFS;
  /** The largest buffer of a deleted file, for the next file that grows. */
  let spare = new Uint8Array();

  MEMFS.expandFileStorage = (node, bytes) => {
    const capacity = node.contents?.length ?? 0;
    if (bytes <= capacity) return;
    if (bytes > spare.length) {
      expandFileStorage(node, Math.max(bytes, Math.min(4 * capacity, MAX_SEGMENT_BYTES)));
      return;
    }
    if (node.contents) spare.set(node.contents.subarray(0, node.usedBytes));
    node.contents = spare.fill(0, node.usedBytes);
    spare = new Uint8Array();
  };

  const { unlink } = FS;
  FS.unlink = (path) => {
    const { contents } = FS.lookupPath(path).node;
    unlink(path);
    if (contents?.length > spare.length && contents.length <= MAX_SEGMENT_BYTES) spare = contents;
  };

  // The bytes came in a message, so nobody else holds them.
  const { writeFile } = FS;
  FS.writeFile = (path, bytes) => writeFile(path, bytes, { canOwn: true });
}
