import { useEffect } from "react";
import { toast } from "../../ui/toast";

const NOTICE = "offline";

/** The stage only shows that it waits for a picture, which could be anybody's fault. */
export function useOfflineNotice(isOnline: boolean): void {
  useEffect(() => {
    if (isOnline) return;
    toast.warning("No internet detected", "The presentation comes back when you are connected again.", {
      group: NOTICE,
      autoClose: false,
      closeOnClick: false,
      draggable: false,
    });
    return () => toast.dismiss(NOTICE);
  }, [isOnline]);
}
