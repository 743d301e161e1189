async function writeWithClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}

/** Embedded views of the meeting clients forbid the clipboard, but not the old command. */
function writeWithCommand(text: string): boolean {
  const area = document.createElement("textarea");
  // An open dialog takes the focus back at once, and with it the selection: hand over the text itself.
  const fill = (event: ClipboardEvent) => {
    event.clipboardData?.setData("text/plain", text);
    event.preventDefault();
  };
  try {
    area.value = text;
    area.style.position = "fixed";
    area.style.opacity = "0";
    document.body.append(area);
    area.select();
    document.addEventListener("copy", fill, { capture: true });
    return document.execCommand("copy");
  } catch {
    return false;
  } finally {
    document.removeEventListener("copy", fill, { capture: true });
    area.remove();
  }
}

/** Resolves to whether the text was copied; never fails. */
export async function copyText(text: string): Promise<boolean> {
  return (await writeWithClipboard(text)) || writeWithCommand(text);
}
