/*
 * Runs the whole service over HTTP and sockets, from sign-in to media, faults and the checks of
 * Host and Origin. Each test gets a fresh folder and a running service in the shared `folder` and
 * `service` variables. `visitor` acts as one browser, `knock` tries the event channel, and
 * `connectControl` reads what a person would find in their mail. Helpers read `service.origin` at
 * the time of the call, so a test may replace the service halfway, as long as it assigns the new
 * one to `service`.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { io } from "socket.io-client";
import { afterEach, beforeEach, expect, it } from "vitest";
import { connectControl } from "./controls/connectControl";
import { type LocalService, startService } from "./startService";

let folder: string;
let service: LocalService;
/**
 * Reads `folder` when called, so a second call within a test finds the data of the first. Port 0
 * may give another port each time.
 */
const start = () => startService({ port: 0, dataDir: join(folder, "data"), webRoot: folder });

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "service-"));
  await writeFile(join(folder, "index.html"), "<p>the application</p>");
  service = await start();
});
afterEach(async () => {
  // Stops whichever service the variable holds by now, and before its folder is removed from under
  // it.
  await service.stop();
  await rm(folder, { recursive: true, force: true });
});

/** A browser's worth of cookies and one bearer. */
function visitor() {
  const cookies = new Map<string, string>();
  // Two cookies become "a=1; b=2", the form of the Cookie header.
  const cookie = () => [...cookies].map(([name, value]) => `${name}=${value}`).join("; ");
  return {
    bearer: undefined as string | undefined,
    cookie,
    // Must be called as a method, since `this.bearer` is looked up on each request and a test may
    // set it later. The caller's `headers` are spread last and so win over the defaults.
    async ask(method: string, path: string, body?: unknown, headers: Record<string, string> = {}) {
      const response = await fetch(`${service.origin}/api/v1${path}`, {
        method,
        headers: {
          "content-type": "application/json",
          cookie: cookie(),
          ...(this.bearer ? { authorization: `Bearer ${this.bearer}` } : {}),
          ...headers,
        },
        body: body === undefined ? undefined : JSON.stringify(body),
      });
      for (const line of response.headers.getSetCookie()) {
        // Takes the name and what precedes the first semicolon: "sid=abc; Path=/" gives "sid" and
        // "abc". An empty value, as in "sid=; Max-Age=0", removes the cookie from the jar, as a
        // sign-out would in a browser.
        const [, name = "", value] = line.match(/^([^=]+)=([^;]*)/) ?? [];
        if (value) cookies.set(name, value);
        else cookies.delete(name);
      }
      // Read as text first, because `JSON.parse` would throw on an empty body.
      const text = await response.text();
      return {
        status: response.status,
        headers: response.headers,
        body: text ? JSON.parse(text) : undefined,
      };
    },
    // Needs a service with controls, which hand over the mailed code. The session's cookies land
    // in this visitor's jar through `ask`; the answer's body carries a code for `/auth/exchange`.
    async signIn(email: string) {
      await this.ask("POST", "/auth/passwordless/start", { email });
      const otp = await connectControl(service.origin).readCode(email);
      return this.ask("POST", "/auth/passwordless/verify", { email, otp });
    },
  };
}

/** "connect", or what the refusal says. */
const knock = (cookie: string, headers: Record<string, string> = {}) =>
  new Promise<string>((resolve) => {
    // One attempt over WebSocket alone, so that the first answer is final. A refusal during the
    // upgrade arrives as "websocket error", while one made by the socket server brings its own
    // message, such as "unauthorized".
    const socket = io(service.origin, {
      path: "/api/socket.io/",
      transports: ["websocket"],
      extraHeaders: { cookie, ...headers },
      reconnection: false,
    });
    const settle = (answer: string) => {
      resolve(answer);
      socket.close();
    };
    socket.on("connect", () => settle("connect"));
    socket.on("connect_error", (error) => settle(error.message));
  });

it("signs in with a mailed code, keeps the session over a restart, and ends it for good", async () => {
  const noel = visitor();
  expect((await noel.ask("GET", "/users/me")).status).toBe(401);
  const { code } = (await noel.signIn("Noel@example.com ")).body;
  expect((await noel.ask("GET", "/users/me")).body.name).toBe("Noel Akers");

  const desktop = visitor();
  expect((await desktop.ask("POST", `/auth/exchange?code=${code}&from=desktop`)).status).toBe(200);
  // The code was used up by the exchange above, so even a new visitor gets 404.
  expect((await visitor().ask("POST", `/auth/exchange?code=${code}`)).status).toBe(404);

  await service.stop();
  // The same data folder is opened again, so the old cookie has to be recognised from what was
  // stored there.
  service = await start();
  expect((await noel.ask("GET", "/workspaces")).body).toHaveLength(2);
  expect(await knock(noel.cookie())).toBe("connect");

  // Copied before the logout, which may empty the jar. Presenting the old cookie afterwards shows
  // that the session ended in the service and not just in the browser; the desktop's own session
  // goes on.
  const taken = noel.cookie();
  await noel.ask("POST", "/auth/logout");
  expect(await knock(taken)).toBe("unauthorized");
  expect((await desktop.ask("GET", "/users/me")).status).toBe(200);
});

it("voids a code after five wrong guesses", async () => {
  const email = "new.person@example.com";
  const person = visitor();
  await person.ask("POST", "/auth/passwordless/start", { email });
  const otp = await connectControl(service.origin).readCode(email);
  // Should the mailed code happen to be "000000", guessing that would sign in, so the other value
  // is used.
  const wrong = otp === "000000" ? "000001" : "000000";
  for (let guess = 0; guess < 5; guess++) {
    expect((await person.ask("POST", "/auth/passwordless/verify", { email, otp: wrong })).status).toBe(400);
  }
  // The right code, as the sixth try, is refused like the wrong ones.
  expect((await person.ask("POST", "/auth/passwordless/verify", { email, otp })).status).toBe(400);
});

it("takes a person's cookie before a guest's bearer, and shows a guest no account", async () => {
  const someone = visitor();
  const guest = { guestId: "guest_1", name: "Kim", email: "kim@example.com" };
  someone.bearer = (await someone.ask("POST", "/auth/guest", guest)).body.token;
  // The guest's bearer doesn't open an account, although the channel lets the guest in by cookie
  // on the next line. After the sign-in the same bearer is still sent, and the cookie decides.
  expect((await someone.ask("GET", "/users/me")).status).toBe(401);
  expect(await knock(someone.cookie())).toBe("connect");
  await someone.signIn("mara@example.com");
  expect((await someone.ask("GET", "/users/me")).body.name).toBe("Mara Lind");
  // A guest may not choose an id that has the form of an account's.
  expect((await visitor().ask("POST", "/auth/guest", { ...guest, guestId: "user_mara" })).status).toBe(403);
});

it("keeps workspaces to their members and their settings to their admins", async () => {
  const iris = visitor();
  await iris.signIn("iris@example.com");
  const mara = visitor();
  await mara.signIn("mara@example.com");
  const always = { forensicWatermarkDefault: "always" };

  // The requests run one after the other, in the order of the expected pairs below. The last is
  // refused with 409 for a conflict of settings, not with 403 for the role.
  const refusals = [
    await mara.ask("GET", "/workspaces/northlight"),
    await mara.ask("GET", "/workspaces/me", undefined, { "x-organization-id": "org_northlight" }),
    await iris.ask("PATCH", "/workspaces/northlight", { name: "Mine" }),
    await iris.ask("PUT", "/workspaces/harbour-post/feature-defaults", always),
  ];
  expect(refusals.map(({ status, body }) => [status, body.code])).toEqual([
    [403, "not_org_member"],
    [403, "not_org_member"],
    [403, "forbidden"],
    [409, "exclusive_security_conflict"],
  ]);
});

it("lets only the invited person accept, once", async () => {
  const noel = visitor();
  await noel.signIn("noel@example.com");
  await noel.ask("POST", "/workspaces/northlight/invitations", { email: "mara@example.com", role: "member" });
  const link = new URL(await connectControl(service.origin).readLink("mara@example.com"));
  const path = `/workspaces/invitations/${link.searchParams.get("token")}`;
  expect((await visitor().ask("GET", path)).body).toMatchObject({
    status: "pending",
    inviterName: "Noel Akers",
  });

  const [mara, tess] = [visitor(), visitor()];
  await tess.signIn("iris@example.com");
  // Asked while the invitation is still open, so the 403 is about the person. Once Mara has
  // accepted, even she gets 410.
  expect((await tess.ask("POST", `${path}/accept`, {})).status).toBe(403);
  await mara.signIn("mara@example.com");
  expect((await mara.ask("POST", `${path}/accept`, {})).body.slug).toBe("northlight");
  expect((await mara.ask("POST", `${path}/accept`, {})).status).toBe(410);
});

it("serves pages for the application's paths, and honest refusals for the rest", async () => {
  // Gives the status, and whether the text is that of the `index.html` written in `beforeEach`.
  const status = async (path: string) => {
    const response = await fetch(service.origin + path);
    return [response.status, (await response.text()).includes("the application")];
  };
  expect(await status("/web/meeting/42")).toEqual([200, true]);
  expect(await status("/assets/gone.js")).toEqual([404, false]);
  expect(await status("/api/v1/nothing")).toEqual([404, false]);
  // An encoded slash keeps `fetch` from resolving the dots itself, so the path reaches the service
  // as written. It gets the application's page, not the file in the data folder.
  expect(await status("/..%2fdata%2fpeople.json")).toEqual([200, true]);
});

it("opens a person's media to whoever holds the cookie for it, and nothing beside it", async () => {
  const control = connectControl(service.origin);
  const noel = visitor();
  await noel.signIn("noel@example.com");
  // Both people own a clip of the same name, so the refusal of Iris's path below can't be mistaken
  // for a file that doesn't exist.
  for (const who of ["noel", "iris"]) {
    await control.addLocalFile(`${who}@example.com`, "My clip.mp4", { "master.m3u8": "#EXTM3U" });
  }
  const status = async (path: string) =>
    (await fetch(service.origin + path, { headers: { cookie: noel.cookie() } })).status;
  // "My clip.mp4" is found under "My_clip": without its extension, and with the space replaced.
  const own = "/dam/user_noel/My_clip/";
  expect(await status(`${own}master.m3u8`)).toBe(403);
  expect(
    (await noel.ask("POST", "/dam/playback-cookie", { damType: "local", assetId: "My clip.mp4" })).status,
  ).toBe(200);
  expect(await status(`${own}master.m3u8`)).toBe(200);
  // Begins inside the permitted folder and climbs out with encoded slashes; the grant must not
  // follow it there.
  expect(await status(`${own}..%2f..%2fuser_iris%2fMy_clip%2fmaster.m3u8`)).toBe(403);
});

it("records what pages send, but of a large body only its size", async () => {
  const control = connectControl(service.origin);
  for (const length of [10, 20_000]) {
    await fetch(`${service.origin}/track`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify("x".repeat(length)),
    });
  }
  const bodies = (await control.listRequests("/track")).map(({ body }) => body);
  // `JSON.stringify` adds two quotes, so 20,000 characters are sent as 20,002 bytes. The short
  // body is kept as its parsed value.
  expect(bodies).toEqual(["x".repeat(10), "20002 bytes"]);
});

it("makes trouble on request", async () => {
  const control = connectControl(service.origin);
  const noel = visitor();
  noel.bearer = (
    await noel.ask("POST", `/auth/exchange?code=${await control.makeSignInCode("user_noel")}`)
  ).body.token;
  await control.fail({ path: "/api/v1/users/me", status: 503 });
  expect((await noel.ask("GET", "/users/me")).status).toBe(503);
  // A cut connection leaves no response, so `fetch` rejects instead of giving a status. Further
  // down the same path answers again.
  await control.fail({ path: "/api/v1/users/*", cut: true });
  await expect(noel.ask("GET", "/users/me")).rejects.toThrow();
  await control.fail({ path: "/web/*", firewall: true });
  expect((await fetch(`${service.origin}/web/login`)).headers.get("x-blocked-by")).toBeTruthy();
  await control.rotateBearer("noel@example.com");
  const bearer = (await noel.ask("GET", "/users/me")).headers.get("x-session-token");
  expect(bearer).toBeTruthy();
  // Plain `fetch` lacks the `x-local-control` header that `statusOf` sends, and a control refuses
  // without it.
  expect((await fetch(`${service.origin}/__control/listMail`, { method: "POST" })).status).toBe(403);
});

/** `fetch` would replace the Host header. */
const statusOf = (method: string, path: string, headers: Record<string, string>) =>
  new Promise<number | undefined>((resolve, reject) => {
    // The case's headers come last and can replace the defaults. `resume` discards the body, which
    // would otherwise stay unread and hold the connection.
    const all = { "content-type": "application/json", "x-local-control": "1", ...headers };
    request(service.origin + path, { method, headers: all }, (response) =>
      resolve(response.resume().statusCode),
    )
      .on("error", reject)
      .end(method === "POST" ? "[]" : undefined);
  });

it.each<[from: string, headers: Record<string, string>, http: number, channel: string]>([
  ["another loopback name", { host: "127.0.0.1:1", origin: "http://127.0.0.1:1" }, 200, "connect"],
  ["a rebound name", { host: "evil.example", origin: "http://evil.example" }, 403, "websocket error"],
  ["a name that only begins like loopback", { host: "localhost.evil.example" }, 403, "websocket error"],
  ["a foreign page", { origin: "https://evil.example" }, 403, "websocket error"],
  ["a sandboxed page", { origin: "null" }, 403, "websocket error"],
  ["another program's page on this machine", { origin: "http://localhost:1" }, 403, "websocket error"],
  ["a registered stand-in's page", { origin: "http://localhost:2" }, 200, "websocket error"],
])("checks Host and Origin: %s", async (_from, headers, http, channel) => {
  // Registered without `isApplication`, unlike the service's own origin: enough for HTTP requests,
  // but not for the event channel.
  service.origins.add("http://localhost:2");
  const noel = visitor();
  await noel.signIn("noel@example.com");
  expect(await statusOf("GET", "/mail", headers)).toBe(http);
  expect(await statusOf("POST", "/__control/listMail", headers)).toBe(http);
  expect(await knock(noel.cookie(), headers)).toBe(channel);
});

it("has no controls when it is started for a person", async () => {
  await service.stop();
  // Assigned to `service`, so that `afterEach` stops this one. The control is missing altogether,
  // hence 404 and not 403, even with the header that `statusOf` sends.
  service = await startService({ port: 0, dataDir: folder, webRoot: folder, hasControls: false });
  expect(await statusOf("POST", "/__control/listMail", {})).toBe(404);
});
