import { readFile } from "node:fs/promises";
import { transform } from "esbuild";
import type { FastifyRequest } from "fastify";

export const KEY_SYSTEM_COOKIE = "local-key-system";
export const KEY_SYSTEMS = ["software", "hardware", "none"] as const;
export type KeySystemChoice = (typeof KEY_SYSTEMS)[number];

/** Each browser chooses for itself what kind of key system it plays. */
export const keySystemOf = (request: FastifyRequest): KeySystemChoice =>
  KEY_SYSTEMS.find((choice) => choice === request.cookies[KEY_SYSTEM_COOKIE]) ?? "software";

const scripts = new Map<KeySystemChoice, Promise<string>>();

/** Returns the script that lends the requesting browser its key system. */
export function keySystemScript(request: FastifyRequest): Promise<string> {
  const choice = keySystemOf(request);
  const script = scripts.get(choice) ?? compile(choice);
  scripts.set(choice, script);
  return script;
}

async function compile(choice: KeySystemChoice): Promise<string> {
  const source = await readFile(new URL("./lendKeySystem.page.ts", import.meta.url), "utf8");
  const define = { KEY_SYSTEM: JSON.stringify(choice) };
  return (await transform(source, { loader: "ts", format: "iife", minify: true, define })).code;
}
