export type DeepLinkRoute =
  | { to: "nowhere" }
  | { to: "open" }
  | { to: "damCallback"; sessionId: string | null; damType: string | null }
  | { to: "signIn"; bringForward: boolean }
  | { to: "join"; room: string }
  | { to: "unknown"; path: string };

/** Without white space and quotes around it, which some launchers leave there. */
export function cleanLink(link: string): string {
  let text = link.trim();
  while (text.length > 1 && (text[0] === '"' || text[0] === "'") && text.at(-1) === text[0]) {
    text = text.slice(1, -1).trim();
  }
  return text;
}

/** Where a cleaned link leads; throws for one that is no URL. The order of the tests is the contract. */
export function routeDeepLink(link: string, scheme: string): DeepLinkRoute {
  if (link === `${scheme}://open`) return { to: "open" };
  const url = new URL(link);
  if (url.pathname.replace(/^\/+/, "") === "open") return { to: "open" };
  if (link.includes("callback")) {
    if (url.host !== "dam") return { to: "signIn", bringForward: true };
    const { searchParams } = url;
    return {
      to: "damCallback",
      sessionId: searchParams.get("damSession"),
      damType: searchParams.get("damType"),
    };
  }
  if (url.pathname === "/join") {
    const room = url.searchParams.get("room");
    return room ? { to: "join", room } : { to: "nowhere" };
  }
  if (url.pathname === "/auth") return { to: "signIn", bringForward: false };
  return { to: "unknown", path: url.pathname };
}
