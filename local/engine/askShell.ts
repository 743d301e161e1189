import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";

const answered: ((text: string) => void)[] = [];
let shell: ChildProcess | undefined;

/** A title can have a NUL, which is then followed by a quotation mark or more of the title. */
const END = "\0\n";

const quoted = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;

/**
 * Resolves with what a program prints. The programs run one after another in a shell that stays open: for each program
 * that this process starts itself, the system copies all memory that it writes meanwhile, and frames come late.
 */
export function askShell(command: string[]): Promise<string> {
  return new Promise((resolve) => {
    shell ??= openShell();
    answered.push(resolve);
    shell.stdin?.write(`${command.map(quoted).join(" ")} </dev/null; printf '\\0\\n'\n`);
  });
}

function openShell(): ChildProcess {
  const opened = spawn("sh", { stdio: ["pipe", "pipe", "ignore"] });
  opened.unref();
  for (const stream of [opened.stdin, opened.stdout]) (stream as Socket).unref();
  opened.stdin.on("error", () => {}); // a shell that is killed breaks its pipes
  let text = "";
  opened.stdout.setEncoding("utf8").on("data", (chunk: string) => {
    const answers = (text + chunk).split(END);
    text = answers.pop() ?? "";
    for (const answer of answers) answered.shift()?.(answer);
  });
  opened.once("close", () => {
    shell = undefined;
    for (const resolve of answered.splice(0)) resolve("");
  });
  return opened;
}
