import { useTheme } from "../../stores/themeState";
import { ThemeMenu } from "../../ui/ThemeMenu";
import { HostNotice } from "../HostNotice";

export default function TeamsSidePanelPage() {
  const { theme } = useTheme();
  return (
    <HostNotice>
      <div className="absolute top-3 right-3">
        <ThemeMenu />
      </div>
      <img src={`/themed/${theme}/tessavon-full-logo.svg`} alt="Tessavon Quorvane" className="h-8" />
      <p>
        App shared in main stage.
        <br />
        You can close this panel now!
      </p>
    </HostNotice>
  );
}
