import { useEffect, useState } from "react";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { PublishTelemetryEvent } from "../../../src/shared/publishTelemetry";
import { meetingApi } from "../../../web/api/meetingApi";
import { desktopBridge } from "../../../web/platform/desktopBridge";
import { Button } from "../../../web/ui/Button";
import { Input } from "../../../web/ui/Input";
import { Label } from "../../../web/ui/Label";

const FIELDS = ["Gateway", "Room", "PIN"] as const;

/** Publishes to the room that the service gives, or to any other that is written here. */
export function PublishForm({ streaming }: { streaming: DesktopApi["streaming"] }) {
  const [target, setTarget] = useState({ Gateway: "", Room: "", PIN: "" });
  const [answers, setAnswers] = useState<string[]>([]);
  const [notices, setNotices] = useState<string[]>([]);
  const [state, setState] = useState("");
  const [attempt, setAttempt] = useState("");

  useEffect(() => {
    const note = ({ message }: { message: string }) => setNotices((before) => [...before, message]);
    const ends = [
      streaming.onJanusConnectionLost(note),
      streaming.onJanusReconnected(note),
      streaming.onStatusUpdate(({ publishers }) => setState(publishers?.janus ?? "")),
    ];
    const followAttempt = (_delivery: unknown, { attemptId }: PublishTelemetryEvent) => setAttempt(attemptId);
    desktopBridge()?.on("publish-telemetry", followAttempt);
    return () => {
      for (const end of ends) end();
      desktopBridge()?.removeListener("publish-telemetry", followAttempt);
    };
  }, [streaming]);

  const takeSeat = async () => {
    const seat = await meetingApi.lockPublisherSeat({ source: "desktop", forensicWatermarkEnabled: false });
    setTarget({
      Gateway: seat.server.wsUrl,
      Room: String(seat.video_room_id),
      PIN: String(seat.pin ?? ""),
    });
  };
  const note = (what: string, { success, error }: { success: boolean; error?: string }) =>
    setAnswers((before) => [...before, `${what}: ${success ? "done" : error}`]);
  const start = async () =>
    note(
      "Start",
      await streaming.startJanusPublishing({
        "streaming.roomId": target.Room,
        "streaming.janusUrl": target.Gateway,
        "streaming.pin": target.PIN,
        iceServer: [],
      }),
    );

  return (
    <section className="flex flex-col gap-3">
      {FIELDS.map((name) => (
        <Label key={name} className="flex-col items-start">
          {name}
          <Input
            value={target[name]}
            onChange={(event) => setTarget({ ...target, [name]: event.target.value })}
          />
        </Label>
      ))}
      <div className="flex gap-2">
        <Button size="sm" onClick={() => void takeSeat()}>
          Take a seat
        </Button>
        <Button size="sm" variant="brand" onClick={() => void start()}>
          Start
        </Button>
        <Button size="sm" onClick={async () => note("Stop", await streaming.stopJanusPublishing())}>
          Stop
        </Button>
      </div>
      <output aria-label="Publisher">{state}</output>
      <output aria-label="Attempt">{attempt}</output>
      <ol aria-label="Answers">
        {answers.map((answer, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list only grows.
          <li key={index}>{answer}</li>
        ))}
      </ol>
      <ol aria-label="Notices">
        {notices.map((notice, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list only grows.
          <li key={index}>{notice}</li>
        ))}
      </ol>
    </section>
  );
}
