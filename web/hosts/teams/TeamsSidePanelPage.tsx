import { useState } from "react";
import { useSearchParams } from "react-router";
import { hostMeetingPath } from "../../platform/routePaths";
import { shareToStage } from "../../platform/teamsSdk";
import { useTheme } from "../../stores/themeState";
import { Button } from "../../ui/Button";
import { ThemeMenu } from "../../ui/ThemeMenu";
import { HostNotice } from "../HostNotice";

/** Query parameter: Teams has not let this person put the app on the stage. */
const SHARE_REFUSED = "refused";
/** Query parameter: the meeting that the person can put on the stage, where the page can't see if it is there. */
export const OFFERED_MEETING = "offered";

/** Puts the meeting on everybody's stage. Returns this page's query. */
export async function shareMeeting(meetingId: string): Promise<Record<string, string>> {
  try {
    const { protocol, hostname } = window.location;
    await shareToStage(`${protocol}//${hostname}${hostMeetingPath("teams", meetingId)}`);
    return {};
  } catch (error) {
    console.error("[Error/PluginProvider] Fail to shareAppContentToStage", error);
    return { [SHARE_REFUSED]: "" };
  }
}

function ShareOffer({ meetingId }: { meetingId: string }) {
  const [, setQuery] = useSearchParams();
  const [isSharing, setIsSharing] = useState(false);
  const share = () => {
    setIsSharing(true);
    void shareMeeting(meetingId).then((outcome) => setQuery(outcome, { replace: true }));
  };
  return (
    <>
      <p>If the meeting doesn't show Quorvane yet, put it there for everybody.</p>
      <Button loading={isSharing} onClick={share}>
        Show to everybody
      </Button>
    </>
  );
}

export default function TeamsSidePanelPage() {
  const { theme } = useTheme();
  const [query] = useSearchParams();
  const offered = query.get(OFFERED_MEETING);
  return (
    <HostNotice>
      <div className="absolute top-3 right-3">
        <ThemeMenu />
      </div>
      <img src={`/themed/${theme}/tessavon-full-logo.svg`} alt="Tessavon Quorvane" className="h-8" />
      {offered ? (
        <ShareOffer meetingId={offered} />
      ) : query.has(SHARE_REFUSED) ? (
        <p>
          The app could not be shared in main stage.
          <br />A presenter or the organizer of the meeting has to open it.
        </p>
      ) : (
        <p>
          App shared in main stage.
          <br />
          You can close this panel now!
        </p>
      )}
    </HostNotice>
  );
}
