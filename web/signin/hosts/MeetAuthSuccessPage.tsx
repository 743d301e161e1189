import { useEffect } from "react";
import { postDamAuthSuccess } from "../../platform/damAuthMessage";
import { AuthSuccessView } from "../../ui/AuthSuccessView";

export default function MeetAuthSuccessPage() {
  useEffect(() => {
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
