/*
 * Has openssl write a self-signed certificate and its unencrypted key into the folder, then
 * returns both as bytes, with the certificate's path.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";

export interface Certificate {
  key: Buffer;
  cert: Buffer;
  /** For whoever is to trust it: nobody else vouches for it. */
  file: string;
}

export function makeCertificate(folder: string, host: string): Certificate {
  const [keyFile, file] = [join(folder, "key.pem"), join(folder, "certificate.pem")];
  const kind = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-days", "2"];
  // Clients compare the host with the alternative name; many ignore the common name.
  const names = ["-subj", `/CN=${host}`, "-addext", `subjectAltName=DNS:${host}`];
  execFileSync("openssl", ["req", "-x509", ...kind, ...names, "-keyout", keyFile, "-out", file], {
    stdio: "pipe",
  });
  return { key: readFileSync(keyFile), cert: readFileSync(file), file };
}
