/*
 * Answers message boxes with the index of a button. In a scenario nobody is asked: an answer set
 * beforehand counts, then the box's default, then 0. Otherwise the first window's page asks.
 */
import type { MessageBoxOptions, MessageBoxReturnValue } from "electron";
import { observer } from "../app/observer";
import { BrowserWindow } from "../window/browserWindow";

/**
 * Stays in force for later boxes until another message replaces it.
 */
let answer: number | undefined;
observer.on("answerMessageBoxes", ({ button }) => {
  answer = button;
});

/** The page's own box stands in for the system's: it has one or two buttons. */
async function askInPage(options: MessageBoxOptions): Promise<number> {
  // As a JSON string the text can stand in the script below, with its quotes and line breaks
  // escaped.
  const text = JSON.stringify([options.title, options.message, options.detail].filter(Boolean).join("\n\n"));
  const [window] = BrowserWindow.getAllWindows();
  const buttons = options.buttons ?? ["OK"];
  if (!window) {
    console.info(`${options.title ?? ""}: ${options.message}`);
    return options.defaultId ?? 0;
  }
  if (buttons.length < 2) {
    await window.webContents.executeJavaScript(`alert(${text})`);
    return 0;
  }
  const agreed = await window.webContents.executeJavaScript(`confirm(${text})`);
  const cancel = options.cancelId ?? buttons.length - 1;
  // For ["Save", "Cancel"] without a cancelId, cancel is 1 and agreeing gives 0; with cancelId 0,
  // agreeing gives 1.
  return agreed ? buttons.findIndex((_button, index) => index !== cancel) : cancel;
}

export const dialog = {
  async showMessageBox(
    ...values: [MessageBoxOptions] | [BrowserWindow, MessageBoxOptions]
  ): Promise<MessageBoxReturnValue> {
    const options = values[values.length - 1] as MessageBoxOptions;
    observer.report({ event: "messageBox", options });
    const response = observer.isScenario ? (answer ?? options.defaultId ?? 0) : await askInPage(options);
    return { response, checkboxChecked: false };
  },
};
