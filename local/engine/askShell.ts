import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Socket } from "node:net";
import { shellQuote } from "../shellQuote";

const answered: ((text: string) => void)[] = [];
let shell: ChildProcess | undefined;

/** Printed after each answer. No window's title can hold it. */
const END = randomUUID();

/**
 * Resolves with what a program prints. The programs run one after another in a shell that stays open: for each program
 * that this process starts itself, the system copies all memory that it writes meanwhile, and frames come late.
 */
export function askShell(command: string[]): Promise<string> {
  return new Promise((resolve) => {
    shell ??= openShell();
    answered.push(resolve);
    shell.stdin?.write(`${command.map(shellQuote).join(" ")} </dev/null; echo ${END}\n`);
  });
}

function openShell(): ChildProcess {
  const opened = spawn("sh", { stdio: ["pipe", "pipe", "ignore"] });
  opened.unref();
  for (const stream of [opened.stdin, opened.stdout]) (stream as Socket).unref();
  opened.stdin.on("error", () => {}); // a shell that is killed breaks its pipes
  let text = "";
  opened.stdout.setEncoding("utf8").on("data", (chunk: string) => {
    const answers = (text + chunk).split(`${END}\n`);
    text = answers.pop() ?? "";
    for (const answer of answers) answered.shift()?.(answer);
  });
  opened.once("close", () => {
    shell = undefined;
    for (const resolve of answered.splice(0)) resolve("");
  });
  return opened;
}
