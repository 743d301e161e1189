import { Presentation } from "lucide-react";
import type { ReactNode } from "react";
import type { StreamEntry } from "../../realtime/events/streams";
import { activeRoomIdAtom, watchBlockAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { BlockScreen } from "./BlockScreen";

interface MainVideoProps {
  activeStream: StreamEntry | undefined;
  /** Nobody presents, and nothing is left of a presentation. */
  hasNoStream: boolean;
}

export function MainVideo({ activeStream, hasNoStream }: MainVideoProps) {
  const block = useAtomValue(watchBlockAtom);
  const activeRoomId = useAtomValue(activeRoomIdAtom);
  if (!hasNoStream && block?.roomId === activeRoomId && block) return <BlockScreen block={block} />;
  if (!activeStream) {
    return <StageNotice title="No active presentations">Waiting for someone to start presenting</StageNotice>;
  }
  return <StageNotice title={activeStream.userName}>is presenting</StageNotice>;
}

function StageNotice({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section data-theme="dark" className="grid h-full place-items-center bg-stage p-6 text-center text-ink">
      <div className="flex flex-col items-center gap-1">
        <Presentation size={64} strokeWidth={1.25} aria-hidden className="mb-3 text-ink-muted" />
        <h1 className="text-h3">{title}</h1>
        <p className="text-ink-muted">{children}</p>
      </div>
    </section>
  );
}
