import { useEffect } from "react";
import { bootLoader } from "../platform/bootLoader";
import { Spinner } from "./Spinner";

export function LoadingView({ message = "Loading..." }: { message?: string }) {
  // The entry page's own loader stays up meanwhile: two spinners after another would flicker.
  useEffect(() => {
    bootLoader.hold();
    return () => bootLoader.release();
  }, []);

  return (
    <div role="status" className="flex h-full w-full flex-col items-center justify-center gap-8">
      <Spinner size={80} aria-hidden />
      <p className="text-h2 font-medium tracking-normal">{message}</p>
    </div>
  );
}
