import type { BrowserContext, Page } from "playwright-core";
import { type InspectedFilm, inspectFilm } from "../../local/media/inspectFilm";
import type { Cutter } from "../pages/cut-file/main";

export interface CutterPage {
  page: Page;
  pick(path: string): Promise<void>;
  /** Calls the page's pipeline. An error in the page rejects with its name and message. */
  call<Name extends keyof Cutter>(
    name: Name,
    ...args: Parameters<Cutter[Name]>
  ): Promise<Awaited<ReturnType<Cutter[Name]>>>;
  /** Decodes the last cut's segments, behind one init, with the installed ffmpeg. */
  inspectCut(options?: Parameters<typeof inspectFilm>[1]): Promise<InspectedFilm>;
}

export const dataUrlBytes = (dataUrl: string) => Buffer.from(dataUrl.slice(dataUrl.indexOf(",")), "base64");

/** `processors` overrides what the page reports, which sets the size of the pool. */
export async function openCutter(
  context: BrowserContext,
  { processors }: { processors?: number } = {},
): Promise<CutterPage> {
  const page = await context.newPage();
  if (processors) {
    await page.addInitScript(
      `Object.defineProperty(navigator, "hardwareConcurrency", { value: ${processors} })`,
    );
  }
  await page.goto("/scenarios/cut-file/");
  const call: CutterPage["call"] = async (name, ...args) => {
    const { result, failure } = await page.evaluate(
      async ([name, args]) => {
        try {
          return { result: await Reflect.get(window, "cutter")[name](...args) };
        } catch (error) {
          return { failure: { name: (error as Error).name, message: (error as Error).message } };
        }
      },
      [name, args] as [string, unknown[]],
    );
    if (failure) throw Object.assign(new Error(), failure);
    return result;
  };
  return {
    page,
    call,
    pick: (path) => page.getByLabel("Video file").setInputFiles(path),
    inspectCut: async (options) => inspectFilm([dataUrlBytes(await call("partsAsDataUrl"))], options),
  };
}
