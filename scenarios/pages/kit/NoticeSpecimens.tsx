import { Avatar } from "../../../web/ui/Avatar";
import { Button } from "../../../web/ui/Button";
import { toast } from "../../../web/ui/toast";
import { Line, Specimen } from "./Specimen";

export function NoticeSpecimens({ report }: { report: (text: string) => void }) {
  return (
    <Specimen title="Notices">
      <Line>
        <Button
          variant="outline"
          onClick={() => toast.error("Stream switch failed", "Could not start the new stream.")}
        >
          Failure
        </Button>
        <Button variant="outline" onClick={() => toast.warning("Your connection is slow")}>
          Warning
        </Button>
        <Button variant="outline" onClick={() => toast.info("Saved", { autoClose: false, group: "saved" })}>
          Information
        </Button>
        <Button
          variant="outline"
          onClick={() =>
            toast.action("Jonas wants to use playback in Mara's stream", {
              message: "Participant · Requested just now",
              leading: <Avatar name="Jonas" colorKey="u-jonas" />,
              actions: [
                { label: "Decline", onClick: () => report("declined") },
                { label: "Allow", primary: true, onClick: () => report("allowed") },
              ],
            })
          }
        >
          Question
        </Button>
        <Button variant="ghost" onClick={() => toast.dismissAll()}>
          Clear
        </Button>
      </Line>
    </Specimen>
  );
}
