import { execFile } from "node:child_process";

const TIMEOUT_MS = 2_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

/** Starts a program directly, without a shell, and returns what it prints. */
export type RunCommand = (program: string, args: string[]) => Promise<string>;

export const runCommand: RunCommand = (program, args) =>
  new Promise((resolve, reject) => {
    const options = {
      timeout: TIMEOUT_MS,
      maxBuffer: MAX_OUTPUT_BYTES,
      encoding: "utf8",
      // Else Windows opens a console window for each program, in the middle of what is presented.
      windowsHide: true,
    } as const;
    execFile(program, args, options, (error, output) => (error ? reject(error) : resolve(output)));
  });
