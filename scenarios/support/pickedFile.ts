import type { Page } from "playwright-core";
import type { DesktopApi, GrantedFile } from "../../src/shared/desktopApi";

type DesktopPage = Window & { desktopAPI: DesktopApi };

/** Picks a file in the page, as through its file dialog, and asks to read it later. */
export async function pickFile(page: Page, path: string): Promise<GrantedFile | null> {
  const input = await page.evaluateHandle(() => {
    const element = document.createElement("input");
    element.type = "file";
    return document.body.appendChild(element);
  });
  await input.setInputFiles(path);
  return input.evaluate((element) => {
    const file = element.files?.[0];
    element.remove();
    return file ? (window as unknown as DesktopPage).desktopAPI.files.grantRead(file) : null;
  });
}

export function statFile(page: Page, path: string): Promise<GrantedFile | null> {
  return page.evaluate((of) => (window as unknown as DesktopPage).desktopAPI.files.stat(of), path);
}

/** The text at the start of a range and its length, or why it could not be read. */
export function readRange(
  page: Page,
  path: string,
  start: number,
  end: number,
): Promise<{ text?: string; length?: number; refusal?: string }> {
  return page.evaluate(
    ([of, from, to]) =>
      (window as unknown as DesktopPage).desktopAPI.files.readRange(of, from, to).then(
        (bytes) => ({
          text: new TextDecoder().decode(bytes.slice(0, 16)).replace(/\0+$/, ""),
          length: bytes.length,
        }),
        (error: Error) => ({ refusal: error.message }),
      ),
    [path, start, end] as const,
  );
}
