import { useEffect, useRef } from "react";
import { postDamAuthSuccess } from "../../platform/damAuthMessage";
import { AuthSuccessView } from "../../ui/AuthSuccessView";

export default function MeetAuthSuccessPage() {
  /** The code works once, and React may repeat the effect. */
  const isReported = useRef(false);
  useEffect(() => {
    if (isReported.current) return;
    isReported.current = true;
    const query = new URLSearchParams(window.location.search);
    if (!postDamAuthSuccess(query)) {
      const message = { type: "AUTH_SUCCESS", code: query.get("code") };
      (window.opener as Window | null)?.postMessage(message, window.location.origin);
    }
    window.close();
  }, []);
  return (
    <AuthSuccessView title="Login Successful" message="You can close this tab and return to Google Meet." />
  );
}
