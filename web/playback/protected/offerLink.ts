import { copyText } from "../../ui/clipboard";
import { toast } from "../../ui/toast";

/** For a browser that lets nothing open a tab: the viewer opens the URL by hand. */
export async function offerLink(
  url: string,
  { copied, notCopied }: { copied: string; notCopied: string },
): Promise<void> {
  if (await copyText(url)) toast.info("Link copied", copied);
  else toast.info(notCopied, url);
}
