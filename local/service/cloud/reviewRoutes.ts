import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import { z } from "zod";
import type { SavedAnnotation } from "../../../web/api/annotationsApi";
import { CLOUD_PROVIDERS } from "../../../web/stores/cloudProviders";
import { ANNOTATION_PROVIDER_NAMES, type AnnotationProvider } from "../../../web/stores/vocabulary";
import { requireUser } from "../core/callerOf";
import { type Content, html, linkButton, row, section, sendLocalPage } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import { Refusal } from "../core/refusal";
import type { Service } from "../service";
import { fileSitePath } from "./providers";
import type { ReviewNote } from "./reviewNotes";

const TOOLS = Object.keys(ANNOTATION_PROVIDER_NAMES) as AnnotationProvider[];
/** By what each tool calls the file that a note belongs to. */
const FILE_KEYS = { flowpt: "versionId", frameio: "fileId", iconik: "assetId" } as const;
const MAX_IMAGE_BYTES = 20_000_000;

const FileId = z.string().optional();
const Stroke = z.strictObject({ color: z.string(), width: z.number(), points: z.array(z.array(z.number())) });
const Text = z.strictObject({
  text: z.string(),
  color: z.string(),
  x: z.number(),
  y: z.number(),
  size: z.number(),
});
const NoteInput = z.strictObject({
  versionId: FileId,
  fileId: FileId,
  assetId: FileId,
  mediaTimeSec: z.number().nonnegative(),
  strokeCount: z.number(),
  author: z.strictObject({ name: z.string(), email: z.string().nullish(), isGuest: z.boolean().nullish() }),
  strokes: z.array(Stroke),
  texts: z.array(Text).nullish(),
  /** Whatever the tool may want to know. */
  context: z.record(z.string(), z.unknown()).optional(),
});
const CommentInput = z.object({
  author: z.string().trim().min(1),
  text: z.string().trim().min(1),
  time: z.string().trim(),
});

/** Reads "75.5", "1:15.5" or "00:01:15.500"; an empty text means the whole file. */
function secondsOf(time: string): number | undefined {
  if (time === "") return undefined;
  if (!/^(\d+:){0,2}\d+(\.\d+)?$/.test(time)) {
    throw new Refusal(400, "invalid_time", "Write the time as 1:15.5, or leave it empty.");
  }
  return time.split(":").reduce((total, part) => total * 60 + Number(part), 0);
}

const timecodeOf = (seconds: number) => new Date(Math.round(seconds * 1000)).toISOString().slice(11, 23);

async function formOf(request: FastifyRequest): Promise<FormData> {
  const headers = { "content-type": request.headers["content-type"] ?? "" };
  const form = await new Response(request.body as Uint8Array<ArrayBuffer>, { headers })
    .formData()
    .catch(() => undefined);
  if (!form) throw new Refusal(400, "invalid_request", "The body is no form.");
  return form;
}

async function imageIn(form: FormData, name: string) {
  const file = form.get(name);
  if (!(file instanceof File) || file.size === 0) return undefined;
  if (file.size > MAX_IMAGE_BYTES || !file.type.startsWith("image/")) {
    throw new Refusal(400, "invalid_image", "Attach an image of at most 20 MB.");
  }
  return { name: file.name, contentType: file.type, bytes: new Uint8Array(await file.arrayBuffer()) };
}

/** An attachment is somebody's upload, and may hold a script. */
const sendAttachment = (
  reply: FastifyReply,
  { contentType, bytes }: { contentType: string; bytes: Buffer },
) =>
  reply
    .type(contentType)
    .headers({
      "content-security-policy": "sandbox; default-src 'none'",
      "x-content-type-options": "nosniff",
    })
    .send(bytes);

/** The review tools: what the application reads and writes, and the pages for people. */
export function reviewRoutes(app: FastifyInstance, { sessions, storage, cloud, origin }: Service) {
  const { trees, notes, preparations } = cloud;

  app.get("/api/v1/dam/annotations/writeback", async (request) => {
    requireUser(sessions, request);
    return { enabled: true };
  });

  for (const tool of TOOLS) {
    const api = `/api/v1/dam/${tool}`;
    const fileOf = (input: unknown) =>
      trees.file(
        tool,
        readInput(z.looseObject({ [FILE_KEYS[tool]]: z.string() }), input)[FILE_KEYS[tool]] as string,
      );

    app.post(`${api}/annotations`, async (request): Promise<SavedAnnotation> => {
      storage.use(requireUser(sessions, request).id, tool);
      const form = await formOf(request);
      const payload: unknown = JSON.parse(String(form.get("payload") ?? "null"));
      const { mediaTimeSec, author, texts, strokeCount } = readInput(NoteInput, payload);
      const { id: fileId } = fileOf(payload);
      const image = await imageIn(form, "image");
      const written = (texts ?? []).map(({ text }) => text).join("\n");
      const marks = strokeCount === 1 ? "1 mark on the picture" : `${strokeCount} marks on the picture`;
      const note = await notes.add({
        provider: tool,
        fileId,
        mediaTimeSec,
        author: author.name,
        text: written || marks,
        file: image,
      });
      return {
        noteUrl: `${origin()}${fileSitePath(tool, fileId)}#${note.id}`,
        attachmentUploaded: image !== undefined,
      };
    });

    app.get(`${api}/source-annotations`, async (request) => {
      storage.use(requireUser(sessions, request).id, tool);
      return notes.publish(tool, fileOf(request.query).id);
    });
    app.get<{ Params: { id: string } }>(
      `${api}/source-annotations/attachments/:id`,
      async (request, reply) => {
        storage.use(requireUser(sessions, request).id, tool);
        return sendAttachment(reply, await notes.attachment(tool, request.params.id));
      },
    );

    // ---- the tool's own pages

    const name = CLOUD_PROVIDERS[tool].label;
    const attachmentPath = (id: string) => `/${tool}/attachments/${id}`;
    const pagePath = fileSitePath(tool, ":id");

    const noteRow = ({ id, author, createdAt, mediaTimeSec, text, attachments }: ReviewNote): Content =>
      html`<li id="${id}" class="note"><div><strong>${author}</strong> ${
        mediaTimeSec === undefined
          ? html`<small>on the whole file</small>`
          : html`<code>${timecodeOf(mediaTimeSec)}</code>`
      } <small>${createdAt.slice(0, 10)}</small><p>${text}</p></div>${attachments.map(
        ({ id, name }) =>
          html`<a href="${attachmentPath(id)}" target="_blank"><img src="${attachmentPath(id)}" alt="${name}"></a>`,
      )}</li>`;

    app.get<{ Params: { id: string } }>(pagePath, (request, reply) => {
      const file = trees.file(tool, request.params.id);
      const list = notes.list(tool, file.id);
      return sendLocalPage(
        reply,
        file.name,
        html`${name} keeps these comments. A drawing that is saved from a meeting appears here, and a new comment appears on the meeting's seek bar.`,
        html`<form class="actions" method="post" enctype="multipart/form-data" action="${fileSitePath(tool, file.id)}">
<label class="field">Time<input name="time" placeholder="0:12.5"></label>
<label class="field">Name<input name="author" value="Maya Lind" required></label>
<label class="field">Image<input name="image" type="file" accept="image/*"></label>
<label class="field">Comment<textarea name="text" rows="2" required></textarea></label>
<button class="strong">Add comment</button></form>`,
        list.length > 0 ? section("Comments", list.map(noteRow)) : html`<p>Nobody has commented yet.</p>`,
      );
    });

    app.post<{ Params: { id: string } }>(pagePath, async (request, reply) => {
      const { id: fileId } = trees.file(tool, request.params.id);
      const form = await formOf(request);
      const fields = readInput(CommentInput, Object.fromEntries(form));
      const { author, text, time } = fields;
      const file = await imageIn(form, "image");
      await notes.add({ provider: tool, fileId, mediaTimeSec: secondsOf(time), author, text, file });
      return reply.redirect(fileSitePath(tool, fileId), 303);
    });

    app.get<{ Params: { id: string } }>(attachmentPath(":id"), async (request, reply) =>
      sendAttachment(reply, await notes.attachment(tool, request.params.id)),
    );

    app.get(`/${tool}`, (_request, reply) => {
      const prepared = preparations.filesOf(tool);
      const rows = trees.files(tool).flatMap(({ id, name }) => {
        const count = notes.list(tool, id).length;
        if (count === 0 && !prepared.has(id)) return [];
        const text = count === 1 ? "1 comment" : `${count} comments`;
        return [row(name, text, linkButton("Open", fileSitePath(tool, id)))];
      });
      return sendLocalPage(
        reply,
        name,
        "Files that were prepared for presenting, or that have comments.",
        section("Files", rows),
      );
    });
  }
}
