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
  try {
    area.value = text;
    area.style.position = "fixed";
    area.style.opacity = "0";
    document.body.append(area);
    area.select();
    return document.execCommand("copy");
  } catch {
    return false;
  } finally {
    area.remove();
  }
}

/** Resolves to whether the text was copied; never fails. */
export async function copyText(text: string): Promise<boolean> {
  return (await writeWithClipboard(text)) || writeWithCommand(text);
}
