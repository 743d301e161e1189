/*
 * Runs the test application on a headless Chromium and checks the bridge, the window and the life
 * of the process from the page's side. One launch serves the whole file, so the order of the tests
 * matters: the page gathers state as they go, and the last test ends the application. They act
 * through `bridge` inside the page and read back what the application recorded through `seen`.
 */
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Desktop, launchDesktop, withOwnSettings } from "./launchDesktop";
import { buildTestApp } from "./testApp/buildTestApp";

type Bridge = {
  greeting: string;
  invoke(route: string, ...values: unknown[]): Promise<unknown>;
  send(route: string, ...values: unknown[]): void;
  on(route: string, listener: (event: unknown, ...values: unknown[]) => void): void;
  removeListener(route: string, listener: (event: unknown, ...values: unknown[]) => void): void;
  getPathForFile(file: File): string;
};
/**
 * Exists only in the page. Callbacks given to `page.evaluate` run there, so they can use it but
 * none of this file's variables unless these are passed as arguments.
 */
declare const bridge: Bridge;

let folder: string;
let server: Server;
let startUrl: string;
let mainScript: string;
let desktop: Desktop;
let page: Page;

/**
 * Every launch shares one user data folder, so a second launch meets the first one's lock file
 * there.
 */
const launch = (args: string[] = []) =>
  launchDesktop({ mainScript, startUrl, headless: true, userDataDir: join(folder, "user-data"), args });
/**
 * The application's record of what reached it, such as requests to close, addresses of new
 * windows, failed loads and arguments of later starts. It grows over the tests, so they look for
 * their own entry in it.
 */
const seen = () => page.evaluate(() => bridge.invoke("seen"));

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "shell-test-"));
  server = createServer((_request, response) => {
    response.setHeader("content-type", "text/html");
    // One cookie is hidden from scripts and the other is partitioned; the cookie test tells them
    // apart.
    response.setHeader("set-cookie", ["jwt=secret; HttpOnly", "apart=1; Secure; SameSite=None; Partitioned"]);
    // The inline script reads the greeting while the page is being parsed, so a bridge that came
    // later would leave `early` unset. The frame, the file input and the link each serve a later
    // test.
    response.end(`<title>Page</title><script>early = bridge.greeting</script><iframe src="about:blank"></iframe>
      <input type="file"><a target="_blank" href="/elsewhere">elsewhere</a>`);
  }).listen(0);
  await once(server, "listening");
  startUrl = `http://localhost:${(server.address() as AddressInfo).port}/`;
  mainScript = await buildTestApp(folder);
  desktop = await launch();
  page = await desktop.page();
  // The tests evaluate code in the served document, so none may start before it is the one
  // showing.
  await page.waitForURL(startUrl);
});

afterAll(async () => {
  // The application goes first, because its user data lies in the folder that is removed below.
  // After the last test it has already ended, and this call must cope with that.
  await desktop.stop();
  server.close();
  await rm(folder, { recursive: true, force: true });
});

test("a person's own settings win, a test's don't depend on them", () => {
  vi.stubEnv("DESKTOP_HEADLESS", "1");
  const settings = { DESKTOP_HEADLESS: "0" };
  // The environment says 1 and the given settings say 0: with `forPerson` the environment wins,
  // without it the given value does.
  expect(withOwnSettings({ forPerson: true }, settings)).toMatchObject({ DESKTOP_HEADLESS: "1" });
  expect(withOwnSettings({}, settings)).toMatchObject({ DESKTOP_HEADLESS: "0" });
  vi.unstubAllEnvs();
});

test("the bridge is there before the page's first script, and the way around it is not", async () => {
  expect(await page.evaluate("early")).toBe("--greeting=hello");
  // `frames[0]` is the embedded blank frame, which must not receive a bridge of its own.
  expect(
    await page.evaluate("[typeof __desktopShell, typeof frames[0].bridge, innerWidth, innerHeight]"),
  ).toEqual(["undefined", "undefined", 500, 400]);
});

test("values arrive as a structured clone would bring them", async () => {
  const outcome = await page.evaluate(async () => {
    // Plain JSON would spoil most of these: undefined and NaN would turn into null, -0 into 0, the
    // date into a string and the map into an empty object.
    const values = [
      undefined,
      null,
      -0,
      Number.NaN,
      new Date(5),
      new Map([["a", { $: 1 }]]),
      new Uint8Array([1, 2]),
    ];
    const answer = (await bridge.invoke("echo", ...values)) as unknown[];
    const [nothing, empty, zero, notANumber, date, map, bytes] = answer as [
      unknown,
      null,
      number,
      number,
      Date,
      Map<string, unknown>,
      Uint8Array,
    ];
    // Compared inside the page, because `evaluate` converts its result on the way out and could
    // hide or cause a difference.
    return [
      nothing === undefined && empty === null && Object.is(zero, -0) && Number.isNaN(notANumber),
      date.getTime(),
      map.get("a"),
      [...bytes],
    ];
  });
  expect(outcome).toEqual([true, 5, { $: 1 }, [1, 2]]);
  // A function fails while the values are being encoded, before anything is sent, so the text
  // lacks the "Error invoking remote method" part.
  expect(await page.evaluate(() => bridge.invoke("echo", () => {}).catch(String))).toBe(
    "Error: An object could not be cloned.",
  );
});

test("an embedded frame cannot speak for the page", async () => {
  await page.evaluate(() => {
    const frame = document.body.appendChild(document.createElement("iframe")).contentWindow;
    const message = JSON.stringify({ type: "newWindow", url: "from a frame" });
    // The optional call does nothing where the frame has no such function; the test cares only
    // that the message is never recorded.
    (frame as unknown as { __desktopShell?: (text: string) => void }).__desktopShell?.(message);
  });
  expect(await seen()).not.toContain("from a frame");
});

test("a failed request carries the failure's text", async () => {
  const refusal = (route: string) => page.evaluate((name) => bridge.invoke(name).catch(String), route);
  // The desktop process sends "TypeError: no such thing", `invoke` puts the route in front of it,
  // and `String` adds the leading "Error: ".
  expect(await refusal("fail")).toBe("Error: Error invoking remote method 'fail': TypeError: no such thing");
  expect(await refusal("nobody")).toBe(
    "Error: Error invoking remote method 'nobody': Error: No handler registered for 'nobody'",
  );
});

test("many megabytes cross in one reply", async () => {
  const sum = await page.evaluate(async () => {
    const bytes = (await bridge.invoke("large", 64 * 1024 * 1024)) as Uint8Array;
    // Only the length and the two end bytes leave the page, so the 67,108,864 bytes cross the
    // bridge but not the test's own connection.
    return [bytes.length, bytes[0], bytes.at(-1)];
  });
  expect(sum).toEqual([64 * 1024 * 1024, 7, 7]);
});

test("a removed listener hears nothing more", async () => {
  const heard = await page.evaluate(async () => {
    const heard: string[] = [];
    const first = (_event: unknown, value: unknown) => heard.push(`first ${value}`);
    const second = (_event: unknown, value: unknown) => heard.push(`second ${value}`);
    bridge.on("repeated", first);
    bridge.on("repeated", second);
    bridge.send("repeat", 1);
    // Serves as a barrier: the test relies on the event set off by `send` arriving before the
    // answer to this later request.
    await bridge.invoke("echo");
    bridge.removeListener("repeated", first);
    bridge.send("repeat", 2);
    await bridge.invoke("echo");
    return heard;
  });
  expect(heard).toEqual(["first 1", "second 1", "second 2"]);
});

test("only a file that a person chose has a path", async () => {
  const chosen = join(folder, "clip.mov");
  await writeFile(chosen, "x");
  await page.locator("input").setInputFiles(chosen);
  const paths = await page.evaluate(() => {
    const [file] = document.querySelector("input")?.files ?? [];
    return [bridge.getPathForFile(file as File), bridge.getPathForFile(new File(["x"], "made.txt"))];
  });
  expect(paths).toEqual([chosen, ""]);
  expect(
    await page.evaluate(() => {
      try {
        // A plain object fails the `instanceof File` check, so the error comes before the page is
        // halted to look up a path.
        return bridge.getPathForFile({} as File);
      } catch (error) {
        return (error as Error).name;
      }
    }),
  ).toBe("TypeError");
});

test("the page's cookies can be read, also those that its scripts cannot, but partitioned ones only by name", async () => {
  const find = (filter: object) => page.evaluate((given) => bridge.invoke("cookies", given), filter);
  expect(await find({ url: startUrl })).toEqual([
    expect.objectContaining({ name: "jwt", value: "secret", httpOnly: true, session: true }),
  ]);
  // Matching against an array also fixes its length, so exactly one cookie may be found.
  expect(await find({ name: "apart" })).toMatchObject([{ value: "1", domain: "localhost", hostOnly: true }]);
});

test("the application answers requests to capture a display", async () => {
  // Answers the kinds of the tracks or the name of the error, so that a refusal and a success can
  // both be compared.
  const capture = () =>
    page.evaluate(() =>
      navigator.mediaDevices.getDisplayMedia({ video: true, audio: true }).then(
        (stream) => stream.getTracks().map((track) => track.kind),
        (error: Error) => error.name,
      ),
    );
  // The order counts: the application refuses the first request and grants the second. The page
  // asks for audio as well, yet only a video track comes back.
  expect(await capture()).toBe("NotAllowedError");
  expect(await capture()).toEqual(["video"]);
});

test("a window that is resized stays where the person moved it", async () => {
  const frame = await page.context().newCDPSession(page);
  const { windowId } = await frame.send("Browser.getWindowForTarget");
  await frame.send("Browser.setWindowBounds", { windowId, bounds: { left: 130, top: 70 } });
  await page.evaluate(() => bridge.invoke("setWidth", 560));
  const bounds = async () => (await frame.send("Browser.getWindowBounds", { windowId })).bounds;
  // The new width may take effect after `invoke` has answered, so it is polled; the position is
  // compared only once the resize is done.
  await expect.poll(async () => (await bounds()).width).toBe(560);
  expect(await bounds()).toMatchObject({ left: 130, top: 70 });
});

test("no second window opens", async () => {
  const before = page.context().pages().length;
  await page.evaluate(() => window.open("/popup"));
  await page.locator("a").click();
  // Both addresses were given as paths and are reported in full, so `/popup` arrives as the start
  // address followed by `popup`.
  await expect.poll(seen).toEqual(expect.arrayContaining([`${startUrl}popup`, `${startUrl}elsewhere`]));
  expect(page.context().pages()).toHaveLength(before);
});

test("a failed load is reported with the browser's number for it", async () => {
  // Chromium blocks port 1 itself, so the load fails the same way whether or not something listens
  // there.
  await page.goto("http://localhost:1/").catch(() => {});
  // The test application navigates back to its page then, and does not respond until it has.
  await expect.poll(() => seen().catch(() => [])).toContainEqual([-312, "ERR_UNSAFE_PORT"]);
});

test("a later start only wakes the first one", async () => {
  // Started while the first one runs: this process has to end with 0, and its argument has to turn
  // up in the first one's record.
  const later = await launch(["scheme://later"]);
  expect(await later.exited).toBe(0);
  expect(await seen()).toContain("scheme://later");
  await later.stop();
});

test("the application can refuse to close; once it agrees, everything ends", async () => {
  desktop.gesture({ gesture: "closeWindow" });
  await expect.poll(seen).toContain("close");
  // The first request was refused, so the page must still be there to reload; only the second one
  // is agreed to.
  await page.reload();
  desktop.gesture({ gesture: "closeWindow" });
  expect(await desktop.exited).toBe(0);
  // The lock file must be gone after an orderly end.
  expect(existsSync(join(folder, "user-data/instance-lock"))).toBe(false);
});
