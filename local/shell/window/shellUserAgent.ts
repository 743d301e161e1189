import { description } from "../app/appFacts";

/** Pages and services recognise the desktop application by the runtime's name. */
export function shellUserAgent(browserUserAgent: string): string {
  const own = `${description.name}/${description.version}`;
  return browserUserAgent
    .replace("HeadlessChrome/", "Chrome/")
    .replace(/(Chrome\/\S+)/, `${own} $1 Electron/${process.versions.electron}`);
}
