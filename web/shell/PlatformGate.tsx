import { Outlet } from "react-router";
import { LoadingView } from "../ui/LoadingView";
import { PlatformInitErrorView } from "./PlatformInitErrorView";
import { usePlatformInit } from "./usePlatformInit";

/** Holds the pages back until the meeting client they run in answers. */
export function PlatformGate() {
  const { isInitializing, error } = usePlatformInit();
  if (isInitializing) return <LoadingView />;
  return error ? <PlatformInitErrorView error={error} /> : <Outlet />;
}
