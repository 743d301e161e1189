import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { html, onPress, postButton, row, section, sendLocalPage } from "../core/htmlPage";
import type { JsonTables } from "../core/jsonTables";
import { readInput } from "../core/readInput";
import { newId } from "../core/secrets";

export const DNS_HOST_PATH = "/local/dns";

const Label = z.string().trim().toLowerCase().min(1);
const RecordInput = z.object({
  domain: Label,
  type: Label.toUpperCase(),
  name: Label,
  value: z.string().trim(),
});

export type DnsHost = ReturnType<typeof dnsHost>;

/** The DNS host of every domain. It publishes what is pasted, right or wrong. */
export function dnsHost(app: FastifyInstance, tables: JsonTables) {
  const records = tables.table<{ type: string; name: string; value: string }>("dns-records");

  app.get(DNS_HOST_PATH, (_request, reply) => {
    const field = (label: string, placeholder: string) =>
      html`<label class="field">${label}<input name="${label.toLowerCase()}" placeholder="${placeholder}" required></label>`;
    const published = records
      .entries()
      .map(([id, { type, name, value }]) =>
        row(
          name,
          html`${type} <code>${value}</code>`,
          postButton("Delete", `${DNS_HOST_PATH}/delete`, { fields: { id } }),
        ),
      );
    return sendLocalPage(
      reply,
      "DNS host",
      'Plays the DNS host of any domain. Paste the record from the Authentication tab here, then click "Verify" there.',
      postButton("Save record", DNS_HOST_PATH, {
        isStrong: true,
        inputs: [
          field("Domain", "example.com"),
          field("Type", "TXT"),
          field("Name", "Without the domain"),
          field("Value", ""),
        ],
      }),
      published.length > 0 && section("Records", published),
    );
  });

  app.post(DNS_HOST_PATH, (request, reply) => {
    const { domain, type, name, value } = readInput(RecordInput, request.body);
    records.set(newId("record"), { type, name: `${name}.${domain}`, value });
    return reply.redirect(DNS_HOST_PATH, 303);
  });

  onPress(app, DNS_HOST_PATH, "delete", (body) =>
    records.delete(readInput(z.object({ id: z.string() }), body).id),
  );

  return {
    /** The values of the TXT records at a fully qualified name. */
    resolveTxt: (name: string) =>
      records
        .values()
        .filter((record) => record.type === "TXT" && record.name === name)
        .map(({ value }) => value),
  };
}
