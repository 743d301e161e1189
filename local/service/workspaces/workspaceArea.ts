import type { FastifyInstance } from "fastify";
import { html } from "../core/htmlPage";
import type { Service } from "../service";
import { CLOUD_CONSOLE_PATH } from "../vendors/cloudConsole";
import { DNS_HOST_PATH, dnsHost } from "../vendors/dnsHost";
import { IDENTITY_PROVIDER_PATH, identityProviderSetup } from "../vendors/identityProviderSetup";
import { openAuditLog } from "./auditLog";
import { memberRoutes } from "./memberRoutes";
import { ownBucketRoutes } from "./ownBucketRoutes";
import { openPortal } from "./portal";
import { seedUsage } from "./seedUsage";
import { ssoRoutes } from "./ssoRoutes";
import { meterPresentations, type Presentation, trackLastActive } from "./usageMeter";
import { usageRoutes } from "./usageRoutes";
import { workspaceRoutes } from "./workspaceRoutes";

/** Everything behind the portal, with the outside vendors that its administrators deal with. */
export function workspaceArea(app: FastifyInstance, service: Service) {
  const { tables } = service;
  const auditLog = openAuditLog(tables);
  const portal = openPortal(service, auditLog);
  const presentations = tables.table<Presentation>("presentations");
  const lastActive = tables.table<number>("last-active");
  const busy = service.workspaces.byId("org_northlight");
  if (busy && presentations.size === 0) seedUsage(busy, presentations, lastActive);
  meterPresentations(presentations, service);

  workspaceRoutes(app, { ...service, portal, auditLog });
  memberRoutes(app, {
    ...service,
    portal,
    auditLog,
    lastActiveOf: trackLastActive(app, lastActive, service),
  });
  usageRoutes(app, { ...service, portal, presentations });
  ssoRoutes(app, {
    ...service,
    portal,
    dns: dnsHost(app, tables),
    identityProvider: identityProviderSetup(app, service),
  });
  ownBucketRoutes(app, { ...service, portal });

  service.startPage.add({
    section: "manage",
    title: "Run a workspace",
    text: html`Sign in as the owner <code>noel@example.com</code> and walk the tabs. The auditor <code>ada@example.com</code> may only read; <code>lena@kiln.example</code> has an organisation to set up.`,
    links: { Portal: "/home" },
  });
  service.startPage.add({
    section: "manage",
    title: "Set up single sign-on",
    text: "Add a domain on the Authentication tab. Finish the identity provider's setup in the tab that opens, and paste the record at the DNS host.",
    links: { "DNS host": DNS_HOST_PATH, "Identity provider": IDENTITY_PROVIDER_PATH },
  });
  service.startPage.add({
    section: "manage",
    title: "Connect your own bucket",
    text: 'Choose "Your own S3 bucket" on the Features tab. Make the bucket and the role at the cloud console, and paste the policies there.',
    links: { "Cloud console": CLOUD_CONSOLE_PATH },
  });
}
