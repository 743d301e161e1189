import { copyText } from "./clipboard";
import { toast } from "./toast";

/** Where nothing may open a tab: the person opens the URL by hand. */
export async function offerLink(
  url: string,
  { copied, notCopied }: { copied: string; notCopied: string },
): Promise<void> {
  if (await copyText(url)) toast.info("Link copied", copied);
  else toast.info(notCopied, url);
}
