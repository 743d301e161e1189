import { AudioLines, Video } from "lucide-react";
import { audioInfoLabel, videoInfoLabel } from "../../media/info/mediaLabels";
import type { MediaSide, PublisherMediaInfo } from "../../media/info/publisherMediaInfo";

/** What comes out of the source, and what of it is sent. */
export function StreamInfoLines({ source, sending }: PublisherMediaInfo) {
  const sides = [
    { name: "Source", lines: linesOf(source) },
    { name: "Sending", lines: linesOf(sending) },
  ].filter(({ lines }) => lines.length > 0);
  if (sides.length === 0) return null;

  return (
    // What is sent has the longer text, and takes the room that the source leaves.
    <dl className="grid grid-cols-[minmax(0,1fr)_minmax(min-content,1fr)] gap-x-4 text-body-xs">
      {sides.map(({ name, lines }) => (
        <div key={name} className="min-w-0">
          <dt className="text-ink-muted">{name}</dt>
          {lines.map(({ icon: Icon, text }) => (
            <dd key={text} className="flex items-center gap-1.5" title={text}>
              <Icon size={12} aria-hidden className="shrink-0 text-ink-muted" />
              <span className="truncate">{text}</span>
            </dd>
          ))}
        </div>
      ))}
    </dl>
  );
}

function linesOf(side: MediaSide | undefined) {
  return [
    { icon: Video, text: videoInfoLabel(side?.video) },
    { icon: AudioLines, text: audioInfoLabel(side?.audio) },
  ].flatMap(({ icon, text }) => (text ? [{ icon, text }] : []));
}
