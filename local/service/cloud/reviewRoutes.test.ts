import { expect, it } from "vitest";
import type { SavedAnnotation, SourceAnnotations } from "../../../web/api/annotationsApi";
import { setUpTestService } from "../testService";

const { person, control } = setUpTestService();

const IRIS = "iris@example.com";

it("keeps a drawing as a timed comment with its image, which can't run a script", async () => {
  const iris = await person(IRIS);
  const versionId = (await control().listStorageFiles("flowpt")).find(
    ({ name }) => name === "Teaser.mp4",
  )?.id;
  const path = `/dam/flowpt/source-annotations?versionId=${versionId}`;
  const form = new FormData();
  const author = { name: "Mara <b>Lind</b>", email: null, isGuest: true };
  form.set("payload", JSON.stringify({ versionId, mediaTimeSec: 3.48, strokeCount: 2, author, strokes: [] }));
  form.set("image", new File(["<svg/>"], "annotation.svg", { type: "image/svg+xml" }));
  const save = () => iris.send("/dam/flowpt/annotations", form);

  expect((await save()).status, "not connected").toBe(401);
  await control().connectStorage(IRIS, "flowpt");
  const saved = (await (await save()).json()) as SavedAnnotation;
  expect(saved.attachmentUploaded).toBe(true);

  const { annotations, untimed } = (await iris.ask("GET", path)).body as SourceAnnotations;
  expect(untimed).toBe(0);
  expect(annotations).toMatchObject([
    { mediaTimeSec: 3.48, author: author.name, attachments: [{ viewable: true }] },
  ]);
  const page = await (await fetch(saved.noteUrl)).text();
  expect(page).toContain("00:00:03.480");
  expect(page).not.toContain(author.name);

  const image = await fetch(
    new URL(`/flowpt/attachments/${annotations[0]?.attachments[0]?.id}`, saved.noteUrl),
  );
  expect(await image.text()).toBe("<svg/>");
  expect(image.headers.get("content-security-policy")).toContain("sandbox");
});

it("takes a comment on its own page, with a time or for the whole file", async () => {
  const iris = await person(IRIS);
  await control().connectStorage(IRIS, "iconik");
  const assetId = (await control().listStorageFiles("iconik")).find(({ name }) => name === "Teaser.mp4")?.id;
  const comment = async (time: string) => {
    const form = new FormData();
    for (const [name, value] of Object.entries({ time, author: "Maya", text: "Longer" }))
      form.set(name, value);
    return (await iris.send(`/iconik/files/${assetId}`, form, "")).status;
  };
  expect(await Promise.all(["0:12.5", "", "soon"].map(comment))).toEqual([200, 200, 400]);
  const { body } = await iris.ask("GET", `/dam/iconik/source-annotations?assetId=${assetId}`);
  expect(body).toMatchObject({ annotations: [{ mediaTimeSec: 12.5, text: "Longer" }], untimed: 1 });
});
