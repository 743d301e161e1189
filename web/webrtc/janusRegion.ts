const REGION_NAMES: Record<string, string> = {
  "us-east-1": "Virginia",
  "ap-southeast-1": "Singapore",
  "us-west-2": "Oregon",
  "eu-west-3": "Paris",
  "sa-east-1": "São Paulo",
};

/** Gateway URLs name their region in the path: /janus/REGION/... */
export function janusRegionFromUrl(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const segments = new URL(url).pathname.split("/").filter(Boolean);
  return segments[0] === "janus" ? segments[1] : undefined;
}

export function regionDisplayName(region: string): string {
  return REGION_NAMES[region] ?? region;
}

export function janusRegionLabel(url: string): string {
  const region = janusRegionFromUrl(url);
  return region ? regionDisplayName(region) : "server";
}
