import { useSearchParams } from "react-router";
import { useTheme } from "../../stores/themeState";
import { ThemeMenu } from "../../ui/ThemeMenu";
import { HostNotice } from "../HostNotice";

/** Query parameter: Teams has not let this person put the app on the stage. */
export const SHARE_REFUSED = "refused";

export default function TeamsSidePanelPage() {
  const { theme } = useTheme();
  const [query] = useSearchParams();
  return (
    <HostNotice>
      <div className="absolute top-3 right-3">
        <ThemeMenu />
      </div>
      <img src={`/themed/${theme}/tessavon-full-logo.svg`} alt="Tessavon Quorvane" className="h-8" />
      {query.has(SHARE_REFUSED) ? (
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
