import { useEffect } from "react";
import { postDamAuthSuccess } from "../platform/damAuthMessage";
import { AuthSuccessView } from "../ui/AuthSuccessView";

export default function DamAuthSuccessPage() {
  useEffect(() => {
    if (postDamAuthSuccess(new URLSearchParams(window.location.search))) window.close();
  }, []);
  return <AuthSuccessView title="Connected" message="You can close this tab and return to Tessavon." />;
}
