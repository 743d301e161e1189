import { Paperclip } from "lucide-react";
import { formatMediaTimecode } from "../../../lib/formatters";
import { dataUrlToObjectUrl } from "../../../overlays/drawing/annotationImages";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { Spinner } from "../../../ui/Spinner";
import { type Comment, formatCommentDate } from "./commentMarkers";
import { useSourceAnnotationImage } from "./useSourceAnnotationImage";

const OPENED_IMAGE_LIFETIME_MS = 60_000;

function openImage(dataUrl: string): void {
  const url = dataUrlToObjectUrl(dataUrl);
  window.open(url, "_blank", "noopener");
  setTimeout(() => URL.revokeObjectURL(url), OPENED_IMAGE_LIFETIME_MS);
}

function AttachmentNote({ children }: { children: string }) {
  return (
    <p className="flex items-center gap-1.5 text-ink-muted">
      <Paperclip size={12} className="shrink-0" aria-hidden />
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </p>
  );
}

interface SourceAnnotationImageProps {
  streamId: string;
  attachmentId: string;
  name: string;
  large: boolean;
}

function SourceAnnotationImage({ streamId, attachmentId, name, large }: SourceAnnotationImageProps) {
  const image = useSourceAnnotationImage(streamId, attachmentId);
  if (image.status === "unavailable")
    return <AttachmentNote>{`${name} — image not available`}</AttachmentNote>;
  if (image.status === "loading") {
    return (
      <div className={mergeClassNames("grid place-items-center bg-control", large ? "h-64" : "h-32")}>
        <Spinner size={24} />
      </div>
    );
  }
  if (!large) return <img src={image.dataUrl} alt={name} className="max-h-40 w-full object-contain" />;
  return (
    <button
      type="button"
      title="Open the image in a new tab"
      className="w-fit cursor-zoom-in"
      onClick={() => openImage(image.dataUrl)}
    >
      <img src={image.dataUrl} alt={name} className="max-h-[70vh] max-w-full object-contain" />
    </button>
  );
}

interface SourceAnnotationCardProps {
  annotation: Comment;
  streamId: string;
  large?: boolean;
}

/** One comment of the review tool, with its images. */
export function SourceAnnotationCard({ annotation, streamId, large = false }: SourceAnnotationCardProps) {
  const { author, createdAt, text, attachments, mediaTimeSec } = annotation;
  const heading = [author, createdAt && formatCommentDate(createdAt)].filter(Boolean);
  if (heading.length > 0 && large) heading.push(formatMediaTimecode(mediaTimeSec));
  const images = attachments.filter(({ viewable }) => viewable);
  const others = attachments.filter(({ viewable }) => !viewable);
  const [single] = others;
  return (
    <article className={mergeClassNames("flex flex-col gap-1.5", large ? "text-body-md" : "text-body-sm")}>
      {heading.length > 0 && <p className="text-ink-muted tabular-nums">{heading.join(" · ")}</p>}
      {text && (
        <p className={mergeClassNames("wrap-anywhere whitespace-pre-wrap", !large && "line-clamp-6")}>
          {text}
        </p>
      )}
      {(large ? images : images.slice(0, 1)).map(({ id, name }) => (
        <SourceAnnotationImage key={id} streamId={streamId} attachmentId={id} name={name} large={large} />
      ))}
      {single && (
        <AttachmentNote>
          {`${others.length === 1 ? single.name : `${others.length} attachments`} — open in the source to view`}
        </AttachmentNote>
      )}
    </article>
  );
}
