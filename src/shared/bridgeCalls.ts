import type { DesktopApi } from "./desktopApi";

// The page's calls to the desktop process, read off `DesktopApi`. A call's route is its place there, such as
// "getDeviceName" or "streaming.seekTo".

type AnyFunction = (...values: never[]) => unknown;

type KindOf<Member> = Member extends (first: infer First, ...rest: never[]) => infer Result
  ? Result extends Promise<unknown>
    ? "request"
    : Result extends void
      ? First extends AnyFunction
        ? "subscription"
        : "notice"
      : "local"
  : "value";

/** `on` and its counterpart subscribe by name. What is optional for the page is there in this version. */
type TopLevel = Required<Omit<DesktopApi, "on" | "removeListener">>;
export type GroupName = {
  [Name in keyof TopLevel]: TopLevel[Name] extends AnyFunction | string | null ? never : Name;
}[keyof TopLevel];
/** "" stands for the members that are in no group. */
export type GroupOf<Name extends GroupName | ""> = Name extends GroupName
  ? Required<TopLevel[Name]>
  : TopLevel;

export type MembersOfKind<Name extends GroupName | "", Kind extends "request" | "notice"> = {
  [Member in keyof GroupOf<Name> & string]: KindOf<GroupOf<Name>[Member]> extends Kind ? Member : never;
}[keyof GroupOf<Name> & string];

type RouteOfKind<Kind extends "request" | "notice"> =
  MembersOfKind<"", Kind> | { [Name in GroupName]: `${Name}.${MembersOfKind<Name, Kind>}` }[GroupName];

/** Answered by the desktop process. */
export type BridgeRequest = RouteOfKind<"request">;
/** One way. */
export type BridgeNotice = RouteOfKind<"notice">;

type MemberAt<Route> = Route extends `${infer Name extends GroupName}.${infer Member}`
  ? GroupOf<Name>[Member & keyof GroupOf<Name>]
  : TopLevel[Route & keyof TopLevel];

/** What the desktop process receives. */
export type CallValues<Route extends BridgeRequest | BridgeNotice> = Route extends "files.grantRead"
  ? // The page hands over a file, and only its path leaves the page.
    [path: string]
  : MemberAt<Route> extends (...values: infer Values) => unknown
    ? Values
    : never;

export type RequestResult<Route extends BridgeRequest> =
  MemberAt<Route> extends (...values: never[]) => Promise<infer Result> ? Result : never;
