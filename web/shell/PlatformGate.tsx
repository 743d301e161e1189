import { lazy } from "react";
import { Outlet } from "react-router";
import { LoadingView } from "../ui/LoadingView";
import { usePlatformInit } from "./usePlatformInit";

const PlatformInitErrorView = lazy(() => import("./PlatformInitErrorView"));

/** Holds the pages back until the meeting client they run in answers. */
export function PlatformGate() {
  const { isInitializing, error } = usePlatformInit();
  if (isInitializing) return <LoadingView />;
  return error ? <PlatformInitErrorView error={error} /> : <Outlet />;
}
