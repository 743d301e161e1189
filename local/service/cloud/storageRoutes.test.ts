/*
 * Runs against a test service over HTTP and checks how a storage connection comes about, ends and
 * is renewed, and that stream keys stay separate. Signed-in people send their calls through `ask`,
 * while `submit` plays the browser on the provider's pages. Where the way to a connection isn't
 * the subject, `control()` connects the storage or ends its token directly.
 */
import { expect, it } from "vitest";
import { setUpTestService } from "../testService";

const { person, control } = setUpTestService();

const IRIS = "iris@example.com";

/** Posts a form as a browser in which nobody is signed in, and returns the page. */
async function submit(origin: string, path: string, fields: Record<string, string>): Promise<string> {
  return (await fetch(origin + path, { method: "POST", body: new URLSearchParams(fields) })).text();
}

it("gives a connection made in the browser to the Zoom page of the same person", async () => {
  const [iris, mara] = [await person(IRIS), await person("mara@example.com")];
  const { ticket } = (await iris.ask("POST", "/auth/dam/connect-ticket", {})).body;
  const page = await submit(iris.origin, "/api/v1/auth/dam/box/connect-start", { ticket, from: "zoom" });
  // A refusal page has no such field; `consent` is then empty and the expectation on "return to
  // Zoom" fails.
  const consent = /name="consent" value="([^"]+)"/.exec(page)?.[1] ?? "";
  const allow = { consent, from: "zoom", decision: "allow" };
  expect(await submit(iris.origin, "/api/v1/auth/dam/box/consent", allow)).toContain("return to Zoom");

  const isWaiting = async (who: typeof iris) =>
    (await who.ask("GET", "/auth/zoom/meeting-info?context=c")).body.hasDamSession;
  // Mara is asked too, because the waiting session is kept by user id and must not show up for
  // others.
  expect([await isWaiting(mara), await isWaiting(iris)]).toEqual([false, true]);
  expect((await iris.ask("POST", "/auth/zoom/exchange", { context: "c" })).status).toBe(200);
  expect((await iris.ask("GET", "/auth/dam/status?damType=box")).body.authenticated).toBe(true);
  // The exchange took the waiting session away, so the same question now gets the opposite answer.
  expect(await isWaiting(iris)).toBe(false);
});

it("connects with the credentials that the provider's page gave out, and with no others", async () => {
  const [iris, mara] = [await person(IRIS), await person("mara@example.com")];
  const page = await submit(iris.origin, "/iconik/admin/site_settings/app_tokens", {});
  // Relies on the page showing the id before the secret, each in its own `<code>` element; the
  // capture group holds the text.
  const [appId = "", authToken = ""] = [...page.matchAll(/<code>([^<]+)/g)].map(([, text = ""]) => text);
  const connect = (path: string, fields: object) => iris.ask("POST", `/auth/dam/${path}/connect`, fields);
  expect(await connect("iconik", { appId, authToken: "wrong" })).toMatchObject({ status: 400 });
  // The same id and secret as for iconik, so only the provider differs.
  const flowpt = { siteUrl: `${iris.origin}/flowpt/`, scriptName: appId, scriptKey: authToken };
  expect(await connect("flowpt", flowpt), "the key is another provider's").toMatchObject({ status: 400 });

  // The connecting call is made as Iris whoever exchanges, so Mara arrives with a session of
  // another user. Each run needs a new session, because a refused exchange uses it up as well.
  const exchange = async (who: typeof iris) => {
    const { sessionId } = (await connect("iconik", { appId, authToken })).body;
    return who.ask("POST", "/auth/dam/exchange", { sessionId });
  };
  expect(await exchange(mara)).toMatchObject({ status: 403 });
  expect((await exchange(iris)).body).toMatchObject({ damType: "iconik" });
});

it("lists nothing after the provider's token has ended, until it is refreshed or connected anew", async () => {
  const iris = await person(IRIS);
  await control().connectStorage(IRIS, "box");
  const list = async () => (await iris.ask("GET", "/dam/accounts?damType=box")).status;
  const refresh = async () => (await iris.ask("POST", "/auth/dam/refresh?damType=box", {})).status;
  await control().endStorageToken(IRIS, "box");
  // The awaits in the array run from left to right: refused, renewed, then listed.
  expect([await list(), await refresh(), await list()]).toEqual([401, 200, 200]);
  await control().endStorageToken(IRIS, "box", { isRevoked: true });
  // Once revoked, the token can't be refreshed; the earlier case got 200 at this step.
  expect([await list(), await refresh()]).toEqual([401, 401]);
  await control().connectStorage(IRIS, "box");
  expect(await list()).toBe(200);
});

it("keeps a stream key for each account in each workspace", async () => {
  const [noel, mara] = [await person("noel@example.com"), await person("mara@example.com")];
  const keyOf = async (who: typeof noel, workspace = "", path = "", method = "GET") =>
    (await who.ask(method, `/studio-api-key${path}`, undefined, { "x-organization-id": workspace })).body
      .apiKey;
  const own = await keyOf(noel);
  const shared = await keyOf(noel, "org_northlight");
  // Three keys leave a set of three only if no two are equal.
  expect(new Set([own, shared, await keyOf(mara)]).size).toBe(3);
  const renewed = await keyOf(noel, "org_northlight", "/reset", "POST");
  expect(renewed).not.toBe(shared);
  // Resetting the workspace's key must leave the personal one as it was, and later reads must
  // return the renewed key.
  expect([await keyOf(noel), await keyOf(noel, "org_northlight")]).toEqual([own, renewed]);
});
