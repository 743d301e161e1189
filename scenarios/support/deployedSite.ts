import { spawn } from "node:child_process";
import { copyFile, cp, mkdir, readFile, writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { promisify } from "node:util";
import { projectRoot } from "../../local/build/webBuild";
import { until } from "./expect";
import type { Harness } from "./harness";

/** What the documented configuration leaves to each machine, and the cookies that it asks of the service. */
const AROUND = `
daemon off;
master_process off;
pid nginx.pid;
error_log errors.log warn;
events {}
http {
  include /etc/nginx/mime.types;
  log_format requests '$request_method $uri $status $body_bytes_sent';
  access_log requests.log requests;
  client_body_temp_path body;
  proxy_temp_path proxy;
  fastcgi_temp_path fastcgi;
  uwsgi_temp_path uwsgi;
  scgi_temp_path scgi;
  proxy_cookie_path / "/; Partitioned";
  proxy_cookie_flags ~ secure samesite=none;
  include site.conf;
}`;

/** Of this machine, but no development host to the pages: as deployed ones, they use the relays of the service. */
const HOST = "127.0.0.2";

async function listen(server: Server): Promise<number> {
  await promisify<number, string>(server.listen.bind(server))(0, "127.0.0.1");
  return (server.address() as AddressInfo).port;
}

async function freePort(): Promise<number> {
  const server = createServer();
  const port = await listen(server);
  await promisify(server.close.bind(server))();
  return port;
}

/** Fills in docs/nginx.conf. The stand-ins have no certificates, so the policy also has to admit loopback URLs. */
async function siteConfiguration(values: Record<"port" | "service" | "reports", number>, pages: string) {
  let text = await readFile(join(projectRoot, "docs/nginx.conf"), "utf8");
  const replace = (from: string | RegExp, to: string) => {
    const changed = text.replace(from, to);
    if (changed === text) throw new Error(`docs/nginx.conf has no ${from}`);
    text = changed;
  };
  replace("listen 443 ssl http2", `listen ${HOST}:${values.port}`);
  replace(/^ *ssl_certificate.*\n/gm, "");
  replace("127.0.0.1:4400", `127.0.0.1:${values.service}`);
  replace("/srv/pages", pages);
  replace("^/(api|", "^/(scenarios|api|");
  replace(/ https:(?=[ ;"])/g, " https: http://localhost:* http://127.0.0.1:*");
  replace(/ wss:(?=[ ;"])/g, " wss: ws://localhost:* ws://127.0.0.1:*");
  replace("default-src", `report-uri http://127.0.0.1:${values.reports}/; default-src`);
  return text;
}

/** Puts Debian's nginx before the scenario's service, with the documented configuration, and opens people there. */
export async function deploySite(harness: Harness) {
  const folder = await harness.temporaryFolder();
  const pages = join(folder, "pages");
  const refusals = new Set<string>();
  const reports = createServer(async (request, response) => {
    let text = "";
    for await (const chunk of request) text += chunk;
    const { "csp-report": report } = JSON.parse(text);
    refusals.add(`${report["effective-directive"]}: ${report["blocked-uri"]}, by ${report["source-file"]}`);
    response.writeHead(204).end();
  });
  const values = {
    port: await freePort(),
    service: Number(new URL(harness.origin).port),
    reports: await listen(reports),
  };
  harness.atEnd(() => reports.close());
  await mkdir(pages);
  await writeFile(join(folder, "site.conf"), await siteConfiguration(values, pages));
  await writeFile(join(folder, "nginx.conf"), AROUND);

  const nginx = spawn("nginx", ["-p", folder, "-c", join(folder, "nginx.conf"), "-e", "errors.log"], {
    stdio: "inherit",
    env: { ...process.env, PATH: `${process.env.PATH}:/usr/sbin` },
  });
  const ended = new Promise((resolve) => nginx.once("exit", resolve));
  harness.atEnd(() => nginx.kill() && ended);
  const origin = `http://${HOST}:${values.port}`;
  harness.service.publishAt(origin);
  await until("nginx answers", () =>
    fetch(origin).then(
      () => true,
      () => false,
    ),
  );

  return {
    /** What the Content-Security-Policy has kept away. */
    refusals,
    /** In the documented order. */
    async release(build: string): Promise<void> {
      await cp(join(build, "assets"), join(pages, "assets"), { recursive: true });
      const last = ["index.html", "version.json"].map((name) => join(build, name));
      await cp(build, pages, { recursive: true, filter: (path) => !last.includes(path) });
      for (const name of ["index.html", "version.json"]) await copyFile(join(build, name), join(pages, name));
    },
    /** Connections to the service that nginx has closed within the last minute; none of them is used again. */
    closedConnections: async () => {
      const port = values.service.toString(16).toUpperCase().padStart(4, "0");
      const isClosed = new RegExp(`^ *\\d+: \\S+ \\S+:${port} 06 `);
      const sockets = await readFile("/proc/net/tcp", "utf8");
      return sockets.split("\n").filter((line) => isClosed.test(line)).length;
    },
    /** Lines of "method path status bytes". */
    requests: async (part: string) =>
      (await readFile(join(folder, "requests.log"), "utf8"))
        .split("\n")
        .filter((line) => line.includes(part)),
  };
}
