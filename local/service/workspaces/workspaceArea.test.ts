import { expect, it, vi } from "vitest";
import { setUpTestService } from "../testService";

const { person, control } = setUpTestService();
const NORTHLIGHT = "/workspaces/northlight";
const HARBOUR = "/workspaces/harbour-post";

it("lets an auditor read everything and change nothing, and a member do neither", async () => {
  const [auditor, member] = await Promise.all([person("ada@example.com"), person("priya@example.com")]);
  const reads = ["members", "usage", "usage/data-transferred", "sso/domains", "byos3"];
  const changes = [
    "PATCH ",
    "PUT /feature-defaults",
    "DELETE /members/user_iris",
    "POST /members/user_iris/block",
    "POST /members/user_iris/unblock",
    "PUT /members/user_iris/portal-roles/org_admin",
    "POST /invitations",
    "POST /invitations/any/resend",
    "DELETE /invitations/any",
    "POST /sso/domains",
    "POST /sso/self-service/start",
    "POST /sso/self-service/claim",
    "POST /sso/domains/any/verify",
    "PATCH /sso/domains/any",
    "DELETE /sso/domains/any",
    "POST /byos3/setup",
    "PUT /byos3",
    "POST /byos3/test",
    "DELETE /byos3",
  ];
  for (const route of [...reads.map((path) => `GET /${path}`), ...changes]) {
    const [method = "", path] = route.split(" ");
    const responses = await Promise.all([auditor, member].map((one) => one.ask(method, NORTHLIGHT + path)));
    expect(
      responses.map(({ status }) => status),
      route,
    ).toEqual([method === "GET" ? 200 : 403, 403]);
  }
  expect((await member.ask("GET", `${NORTHLIGHT}/audit-log/export`)).status).toBe(403);
});

it("protects the owner from other admins, and takes a demoted admin's rights away", async () => {
  const oskar = await person("oskar@example.com");
  const setRole = (userId: string, role: string, granted: boolean) =>
    oskar.ask("PUT", `${NORTHLIGHT}/members/${userId}/portal-roles/${role}`, { granted });
  const responses = [
    await oskar.ask("DELETE", `${NORTHLIGHT}/members/user_noel`),
    await oskar.ask("POST", `${NORTHLIGHT}/members/user_noel/block`),
    await setRole("user_noel", "org_admin", false),
    await setRole("user_noel", "security_auditor", true),
    await setRole("user_oskar", "org_admin", false),
    await oskar.ask("GET", `${NORTHLIGHT}/members`),
  ];
  expect(responses.map(({ status }) => status)).toEqual([403, 403, 403, 200, 200, 403]);
});

it("gives an invited admin the role though their domain has made them a member on the way", async () => {
  const jonas = await person("jonas@harbour.example");
  await jonas.ask("POST", `${HARBOUR}/invitations`, { email: "tess@harbour.example", role: "admin" });
  await fetch(`${jonas.origin}/api/v1/auth/provider/continue`, {
    method: "POST",
    body: new URLSearchParams({ connection: "harbour-sso", email: "tess@harbour.example" }),
    redirect: "manual",
  });
  const tess = await person("tess@harbour.example");
  expect((await tess.ask("GET", HARBOUR)).body.membership.role).toBe("member");
  const link = new URL(await control().readLink("tess@harbour.example"));
  await tess.ask("POST", `/workspaces/invitations/${link.searchParams.get("token")}/accept`, {});
  expect((await tess.ask("GET", HARBOUR)).body.membership.role).toBe("admin");
});

it("refuses a member a sign-in method that is off, until the last verified domain is removed", async () => {
  const iris = await person("iris@example.com");
  const requestCode = async (email: string) =>
    (await iris.ask("POST", "/auth/passwordless/start", { email })).body.code;
  await iris.ask("PATCH", HARBOUR, { disabledLoginMethods: ["otp"] });
  expect([await requestCode("iris@example.com"), await requestCode("mara@example.com")]).toEqual([
    "login_method_disabled",
    undefined,
  ]);
  await iris.ask("DELETE", `${HARBOUR}/sso/domains/domain_harbour`);
  expect(await requestCode("iris@example.com")).toBeUndefined();
});

it("never lets both protections be on", async () => {
  const noel = await person("noel@example.com");
  await noel.ask("PUT", `${NORTHLIGHT}/feature-defaults`, { drmDefault: "software" });
  const { body } = await noel.ask("PUT", `${NORTHLIGHT}/feature-defaults`, {
    forensicWatermarkDefault: "on",
  });
  expect(body.code).toBe("exclusive_security_conflict");
});

it.each([{ bucket: "../media" }, { pathPrefix: "a/../../media" }, { pathPrefix: "a\\..\\.." }])(
  "keeps a bucket's folder inside the data folder: %j",
  async (unsafe) => {
    const noel = await person("noel@example.com");
    const config = { bucket: "films", region: "us-east-1", roleArn: "any", ...unsafe };
    expect((await noel.ask("PUT", `${NORTHLIGHT}/byos3`, config)).status).toBe(400);
  },
);

it("keeps a live presentation in its workspace over a rename, and counts its viewers once", async () => {
  const [iris, mara] = await Promise.all([person("iris@example.com"), person("mara@example.com")]);
  await iris.ask("PUT", `${HARBOUR}/feature-defaults`, { drmDefault: "off" });
  const meeting = { meetingId: "dailies", platform: "web" };
  const presenter = await iris.open(meeting);
  const viewers = [await mara.open(meeting), await mara.open(meeting)];
  const roomId = (await iris.lock({ workspaceSlug: "harbour-post" })).body.video_room_id;
  presenter.socket.emit("publisher-ready", { sourceType: "desktop" });
  await vi.waitFor(async () => expect((await control().listSeats())[0]?.isLive).toBe(true));
  for (const page of [presenter, ...viewers]) {
    page.socket.emit("watch-stream", { roomId });
    await page.next("stream-ready");
  }

  await iris.ask("PATCH", HARBOUR, { slug: "harbour" });
  await iris.ask("POST", "/meeting/release-publisher-seat", {});
  expect((await iris.ask("GET", "/workspaces/harbour/usage")).body).toMatchObject({
    totals: { activePublishers: 1, uniqueParticipants: 1 },
    members: [{ userId: "user_iris", sessions: 1 }],
  });
});

it("lists and presents a film only in the workspace in which it was added", async () => {
  const iris = await person("iris@example.com");
  const here = { "x-organization-id": "org_harbour" };
  const film = { assetId: "film", fileName: "film.mp4", fileSize: 1 };
  const plan = { segmentDurations: [2], firstStartTime: 0, pdtAnchorEpochMs: 0 };
  await iris.ask("POST", "/dam/hls/drm-key", { assetId: "film" }, here);
  await iris.ask("POST", "/dam/hls/plan", { ...film, ...plan }, here);
  await iris.ask("POST", "/dam/hls/complete", { ...film, duration: 2 }, here);
  const listed = async (headers = {}) =>
    (await iris.ask("GET", "/dam/local-files", undefined, headers)).body.length;
  expect([
    await listed(here),
    await listed({ "x-organization-id": "org_northlight" }),
    await listed(),
  ]).toEqual([1, 0, 0]);
  const damOptions = { damType: "local", assetId: "film" };
  const present = async (workspaceSlug: string, drmEnabled: boolean) =>
    (await iris.lock({ workspaceSlug, streamType: "dam", damOptions, drmEnabled })).status;
  expect([await present("northlight", false), await present("harbour-post", true)]).toEqual([404, 200]);
});

it("ends what a blocked member presents for the workspace, and nothing else", async () => {
  const [noel, priya, iris] = await Promise.all(
    ["noel", "priya", "iris"].map((who) => person(`${who}@example.com`)),
  );
  await priya?.lock({ workspaceSlug: "northlight" });
  await iris?.lock();
  for (const who of ["priya", "iris"]) await noel?.ask("POST", `${NORTHLIGHT}/members/user_${who}/block`);
  expect((await control().listSeats()).map(({ userId }) => userId)).toEqual(["user_iris"]);
});
