import type { FastifyInstance, FastifyReply } from "fastify";
import { z } from "zod";
import { AWS_REGION_GROUPS } from "../../../web/workspace/storage/awsRegions";
import { type Content, html, postButton, row, section, sendLocalPage, status } from "../core/htmlPage";
import type { JsonTables } from "../core/jsonTables";
import { parsePolicy } from "./cloudPolicy";

export const CLOUD_CONSOLE_PATH = "/local/cloud";
const CUSTOMER_ACCOUNT_ID = "123456789012";
const REGIONS = Object.values(AWS_REGION_GROUPS).flatMap(Object.keys);

export const BucketName = z
  .string()
  .regex(
    /^[a-z0-9][a-z0-9.-]{1,61}[a-z0-9]$/,
    "A bucket name has 3 to 63 lower-case letters, digits, dots and hyphens.",
  );
const PolicyText = z
  .string()
  .trim()
  .refine((text) => text === "" || parsePolicy(text), "That is not a valid policy. Paste the whole text.")
  .default("");
const CorsRules = z.array(
  z.object({
    AllowedOrigins: z.array(z.string()),
    AllowedMethods: z.array(z.string()),
    AllowedHeaders: z.array(z.string()).default([]),
  }),
);
const CorsText = z
  .string()
  .trim()
  .refine((text) => parseCors(text), "That is not a valid CORS configuration. Paste the whole text.")
  .default("");
const Bucket = z.object({ name: BucketName, region: z.enum(REGIONS), policy: PolicyText, cors: CorsText });
const Role = z.object({
  name: z.string().regex(/^[\w+=,.@-]{1,64}$/, "A role name has letters and digits, and no blanks."),
  trustPolicy: PolicyText,
  permissionsPolicy: PolicyText,
});
type Bucket = z.output<typeof Bucket>;
type Role = z.output<typeof Role>;

/** The headers with which pages upload. */
const UPLOAD_HEADERS = ["content-type", "cache-control"];

function parseCors(text: string): z.output<typeof CorsRules> | undefined {
  try {
    return CorsRules.parse(JSON.parse(text || "[]"));
  } catch {
    return undefined;
  }
}

export type CloudAccount = ReturnType<typeof cloudConsole>;

const arnOf = ({ name }: Role) => `arn:aws:iam::${CUSTOMER_ACCOUNT_ID}:role/${name}`;

/** The console of a customer's cloud account: buckets, roles and their policies. */
export function cloudConsole(app: FastifyInstance, tables: JsonTables) {
  const buckets = tables.table<Bucket>("cloud-buckets");
  const roles = tables.table<Role>("cloud-roles");

  const sendConsole = (reply: FastifyReply, problem?: string) =>
    sendLocalPage(
      reply,
      "Cloud console",
      "Plays your own cloud account. Make a bucket and a role, and paste the policies that the Features tab gives you.",
      problem && html`<p role="alert">${status("danger", problem)}</p>`,
      section("Buckets", [buckets.values().map(bucketRow), newBucketRow]),
      section("Roles", [roles.values().map(roleRow), newRoleRow]),
    );

  app.get(CLOUD_CONSOLE_PATH, (_request, reply) => sendConsole(reply));

  const saveRoute = <Item extends { name: string }>(
    path: string,
    schema: z.ZodType<Item>,
    save: (name: string, item: Item) => void,
  ) =>
    app.post(`${CLOUD_CONSOLE_PATH}/${path}`, (request, reply) => {
      const { data, error } = schema.safeParse(request.body);
      if (!data) return sendConsole(reply.code(400), error?.issues[0]?.message);
      save(data.name, data);
      return reply.redirect(CLOUD_CONSOLE_PATH, 303);
    });
  saveRoute("buckets", Bucket, buckets.set);
  saveRoute("roles", Role, roles.set);

  return {
    bucketByName: buckets.get,
    saveBucket: (bucket: Bucket) => buckets.set(bucket.name, bucket),
    /** As a new bucket of S3, one without a CORS configuration refuses every page. */
    allowsUploads: (bucket: string, origin: string) =>
      (parseCors(buckets.get(bucket)?.cors ?? "") ?? []).some(
        ({ AllowedOrigins, AllowedMethods, AllowedHeaders }) =>
          [origin, "*"].some((one) => AllowedOrigins.includes(one)) &&
          AllowedMethods.includes("PUT") &&
          UPLOAD_HEADERS.every((name) =>
            AllowedHeaders.some((allowed) => [name, "*"].includes(allowed.toLowerCase())),
          ),
      ),
    roleByArn: (arn: string) => roles.values().find((role) => arnOf(role) === arn),
  };
}

const textField = (label: string, name: string, text = "") =>
  html`<label class="field">${label}<textarea name="${name}" rows="7" spellcheck="false">${text}</textarea></label>`;

const editor = (title: string, text: Content, form: Content) =>
  html`<li><strong>${title}</strong><p>${text}</p>${form}</li>`;

const bucketRow = ({ name, region, policy, cors }: Bucket) =>
  editor(
    name,
    region,
    postButton("Save bucket", `${CLOUD_CONSOLE_PATH}/buckets`, {
      fields: { name, region },
      inputs: [textField("Bucket policy", "policy", policy), textField("CORS configuration", "cors", cors)],
    }),
  );

const roleRow = (role: Role) =>
  editor(
    role.name,
    html`<code>${arnOf(role)}</code>`,
    postButton("Save role", `${CLOUD_CONSOLE_PATH}/roles`, {
      fields: { name: role.name },
      inputs: [
        textField("Trust policy", "trustPolicy", role.trustPolicy),
        textField("Permissions policy", "permissionsPolicy", role.permissionsPolicy),
      ],
    }),
  );

const newBucketRow = row(
  "New bucket",
  "Its objects are files in the service's data folder.",
  postButton("Create bucket", `${CLOUD_CONSOLE_PATH}/buckets`, {
    inputs: html`<input name="name" aria-label="Bucket name" placeholder="Name" required>
<select name="region" aria-label="Region">${REGIONS.map((region) => html`<option>${region}</option>`)}</select>`,
  }),
);

const newRoleRow = row(
  "New role",
  "Its ARN and the fields for its policies appear above.",
  postButton("Create role", `${CLOUD_CONSOLE_PATH}/roles`, {
    inputs: html`<input name="name" aria-label="Role name" value="TessavonQuorvaneAccess" size="26" required>`,
  }),
);
