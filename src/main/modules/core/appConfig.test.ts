import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { buildConfig } from "./appConfig";
import { readConfigFile } from "./readConfigFile";

const facts = { isPackaged: false, version: "4.0.4", userData: "/data" };

describe("values of file and environment", () => {
  test.each([
    { file: "https://file", env: "https://env", startUrl: "https://file" },
    { file: undefined, env: "https://env", startUrl: "https://env" },
    { file: null, env: "https://env", startUrl: "https://env" },
    { file: "", env: "https://env", startUrl: "https://env" },
    { file: "", env: undefined, startUrl: undefined },
  ])("file $file, environment $env: $startUrl in both", ({ file, env: inEnv, startUrl }) => {
    const env = { DESKTOP_START_URL: inEnv };
    expect(buildConfig({ DESKTOP_START_URL: file }, env, facts).startUrl).toBe(startUrl);
    expect(env.DESKTOP_START_URL).toBe(startUrl);
  });

  test.each([
    ["Tessavon Quorvane", "tessavon-quorvane"],
    ["Tessavon \t Quorvane", "tessavon-quorvane"],
    ["", undefined],
  ])("application name %j gives the scheme %j", (name, scheme) => {
    expect(buildConfig({ DESKTOP_APP_NAME: name }, {}, facts).deepLinkScheme).toBe(scheme);
  });
});

describe("places of the file", () => {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "config-"));
    mkdirSync(join(folder, "root"));
    mkdirSync(join(folder, "resources/apps"), { recursive: true });
    vi.spyOn(console, "info").mockReturnValue();
    vi.spyOn(console, "error").mockReturnValue();
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  test.each([
    { files: { root: '{"from":"root"}', "resources/apps": '{"from":"apps"}' }, from: "root" },
    { files: { root: "{broken", "resources/apps": '{"from":"apps"}' }, from: "apps" },
    { files: { resources: '{"from":"resources"}' }, from: "resources" },
    { files: {}, from: undefined },
  ])("$files: $from", ({ files, from }) => {
    for (const [place, text] of Object.entries(files)) {
      writeFileSync(join(folder, place, "app-config.json"), text);
    }
    expect(readConfigFile(join(folder, "root"), join(folder, "resources")).from).toBe(from);
  });
});
