/** FFmpeg's worker imports this in place of the core's own script. */
export default async function loadCore(options) {
  const { default: createFFmpegCore } = await import("./ffmpeg-core.js");
  return restoreStackAfterCommands(await createFFmpegCore(options));
}

/**
 * The core ends every command by throwing out of WebAssembly, which leaves the command's frames on its small
 * stack. After 25 to 120 commands the stack overflows into other data, and the core crashes with "memory access
 * out of bounds".
 */
export function restoreStackAfterCommands(core) {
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
  return core;
}
