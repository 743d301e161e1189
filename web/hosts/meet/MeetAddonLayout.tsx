import { meet } from "@googleworkspace/meet-addons/meet.addons";
import { useEffect, useState } from "react";
import { Outlet, useNavigate } from "react-router";
import { errorMessage } from "../../lib/errorMessage";
import { captureException } from "../../platform/crashReports";
import { hostMeetingPath } from "../../platform/routePaths";
import { settings } from "../../platform/settings";
import { LoadingView } from "../../ui/LoadingView";
import { HostNotice } from "../HostNotice";
import {
  describeJoinAttempt,
  meetErrorType,
  reportMeetJoinAttempt,
  setMeetCrashContext,
  traceMeetSdkStep,
} from "./meetDiagnostics";

/** The sign-in page has Meet's parameter only in its way back, where the SDK does not look after a reload. */
function restoreSdkParam(): void {
  const query = new URLSearchParams(window.location.search);
  const wayBack = query.get("redirect");
  if (query.has("meet_sdk") || !wayBack?.includes("meet_sdk=")) return;
  // The browser refuses a URL of another origin.
  window.history.replaceState(window.history.state, "", wayBack);
}

/** What Meet's own sentence, written for developers, leaves open. */
const START_REFUSALS: Record<string, string> = {
  ActivityIsOngoing: "It is already in this meeting. If you don't see it, join with Meet's own button.",
  MeetingPolicyPreventsStartingActivity: "The host of the meeting has to allow you to start it.",
  UserCancelled: "It was cancelled. To start it, open this panel again.",
};

interface AddonStart {
  /** The meeting's, on the main stage. */
  path?: string;
  /** Why Meet has not let the side panel start the activity. */
  refusal?: string;
}

async function startAddon(): Promise<AddonStart> {
  restoreSdkParam();
  setMeetCrashContext();
  reportMeetJoinAttempt(describeJoinAttempt());
  const session = await traceMeetSdkStep("createAddonSession", () =>
    meet.addon.createAddonSession({ cloudProjectNumber: settings.meetCloudProjectNumber }),
  );
  const frameType = await traceMeetSdkStep("getFrameType", () => meet.addon.getFrameType());
  const meetingPathOf = async (client: { getMeetingInfo(): Promise<{ meetingId: string }> }) => {
    const { meetingId } = await traceMeetSdkStep("getMeetingInfo", () => client.getMeetingInfo());
    setMeetCrashContext(meetingId);
    return hostMeetingPath("google-meet", meetingId);
  };

  if (frameType === "SIDE_PANEL") {
    const panel = await traceMeetSdkStep("createSidePanelClient", () => session.createSidePanelClient());
    const mainStageUrl = window.location.origin + (await meetingPathOf(panel));
    try {
      await traceMeetSdkStep("startActivity", () => panel.startActivity({ mainStageUrl }));
      return {};
    } catch (error) {
      console.error("[Layout] startActivity failed:", error);
      return { refusal: START_REFUSALS[meetErrorType(error)] ?? errorMessage(error) };
    }
  }
  const stage = await traceMeetSdkStep("createMainStageClient", () => session.createMainStageClient());
  const meetingPath = await meetingPathOf(stage);
  traceMeetSdkStep("unloadSidePanel", () => stage.unloadSidePanel()).catch((error: unknown) =>
    console.error("[Layout] unloadSidePanel failed:", error),
  );
  return { path: meetingPath + window.location.search };
}

function reportFailure(error: unknown): never {
  const errorType = meetErrorType(error);
  captureException(error, {
    tags: { "meet.error_type": errorType },
    fingerprint: ["meet-addon-sdk", errorType],
  });
  console.error("[Layout] Failed to initialize Meet SDK:", error);
  throw error;
}

/** Meet allows a page one session, also when the layout is mounted a second time. */
let started: Promise<AddonStart> | undefined;

type StartUp = { phase: "pending" | "ready" } | { phase: "failed"; title: string; message: string };

export default function MeetAddonLayout() {
  const navigate = useNavigate();
  const [startUp, setStartUp] = useState<StartUp>({ phase: "pending" });

  useEffect(() => {
    let left = false;
    started ??= startAddon().catch(reportFailure);
    started.then(
      async ({ path, refusal }) => {
        if (path && !left) await navigate(path, { replace: true });
        setStartUp(
          refusal
            ? { phase: "failed", title: "Could not start Tessavon Quorvane", message: refusal }
            : { phase: "ready" },
        );
      },
      (error: unknown) =>
        setStartUp({
          phase: "failed",
          title: "Failed to initialize Meet Add-on",
          message: errorMessage(error),
        }),
    );
    return () => {
      left = true;
    };
  }, [navigate]);

  if (startUp.phase !== "failed") return startUp.phase === "ready" ? <Outlet /> : <LoadingView />;
  return (
    <HostNotice>
      <h1 className="text-h3">{startUp.title}</h1>
      <p>{startUp.message}</p>
    </HostNotice>
  );
}
