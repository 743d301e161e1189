import { Outlet } from "react-router";

export default function OutletLayout() {
  return <Outlet />;
}
