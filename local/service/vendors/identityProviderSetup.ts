import type { FastifyInstance, FastifyReply } from "fastify";
import { z } from "zod";
import { type Content, html, postButton, sendPage } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import { newToken } from "../core/secrets";
import type { Service } from "../service";
import type { Workspace } from "../workspaces/workspaces";

export const IDENTITY_PROVIDER_PATH = "/local/identity-provider";

const TicketInput = z.object({ ticket: z.string().default("") });

export type IdentityProviderSetup = ReturnType<typeof identityProviderSetup>;

/** An identity provider's self-service setup. Its sign-in page is among the provider pages. */
export function identityProviderSetup(
  app: FastifyInstance,
  { workspaces, origin }: Pick<Service, "workspaces" | "origin">,
) {
  const tickets = new Map<string, { workspaceId: string; domain: string }>();
  const send = (reply: FastifyReply, title: string, text: Content, form?: Content) =>
    sendPage(reply, "Identity provider", html`<h1>${title}</h1><p>${text}</p>${form}`, { isNarrow: true });

  app.get(IDENTITY_PROVIDER_PATH, (request, reply) => {
    const { ticket } = readInput(TicketInput, request.query);
    const setup = tickets.get(ticket);
    if (!setup) {
      return send(
        reply,
        "Identity provider",
        "The setup opens here when a workspace adds its first domain on the Authentication tab.",
      );
    }
    return send(
      reply,
      "Connect Quorvane",
      html`Everybody with an address at <strong>${setup.domain}</strong> will be able to sign in to Quorvane through this identity provider.`,
      postButton("Finish setup", IDENTITY_PROVIDER_PATH, { fields: { ticket }, isStrong: true }),
    );
  });

  app.post(IDENTITY_PROVIDER_PATH, (request, reply) => {
    const { ticket } = readInput(TicketInput, request.body);
    const setup = tickets.get(ticket);
    const workspace = setup && workspaces.byId(setup.workspaceId);
    if (!workspace)
      return send(reply.code(410), "This setup has ended", "Start it again from the workspace.");
    tickets.delete(ticket);
    workspaces.save({ ...workspace, providerSetUpFor: setup.domain });
    return send(reply, "Setup complete", "Close this tab, publish the DNS record and verify the domain.");
  });

  return {
    /** Returns the URL of the setup, which can be finished once. */
    start({ id: workspaceId }: Workspace, domain: string) {
      const ticket = newToken();
      tickets.set(ticket, { workspaceId, domain });
      return `${origin()}${IDENTITY_PROVIDER_PATH}?ticket=${ticket}`;
    },
  };
}
