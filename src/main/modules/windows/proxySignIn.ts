import { app, BrowserWindow } from "electron";
import { createLogger } from "../core/logging";
import { PROXY_PAGE } from "../core/paths";
import { usableMainWindow } from "../core/sendToMainWindow";

const log = createLogger("ProxySignIn");

interface Account {
  name: string;
  password: string;
}

/** Returns null when the person closes the window. */
async function askForAccount(proxy: string, platform: NodeJS.Platform): Promise<Account | null> {
  const parent = usableMainWindow() ?? undefined;
  const window = new BrowserWindow({
    parent,
    // On macOS, a modal window is a sheet, and has no button that closes it.
    modal: parent !== undefined && platform !== "darwin",
    width: 400,
    height: 340,
    resizable: false,
    autoHideMenuBar: true,
    backgroundColor: "#0f0f0f",
    webPreferences: { nodeIntegration: false, contextIsolation: true, sandbox: true },
  });
  const closed = new Promise<null>((resolve) => window.once("closed", () => resolve(null)));
  const read = async (): Promise<Account> => {
    await window.loadFile(PROXY_PAGE, { query: { proxy } });
    return window.webContents.executeJavaScript("account");
  };
  try {
    return await Promise.race([read(), closed]);
  } catch (error) {
    log.error("Could not ask for the proxy's account:", error);
    return null;
  } finally {
    if (!window.isDestroyed()) window.destroy();
  }
}

/**
 * A company's proxy may ask for a name and password. Windows computers in a domain sign in by themselves; without an
 * answer, all others could not load a single page. A wrong answer makes the proxy ask again.
 */
export function answerProxies(platform: NodeJS.Platform = process.platform): void {
  /** A page sends many requests at once. */
  const questions = new Map<string, Promise<Account | null>>();
  app.on("login", (event, _contents, _request, { isProxy, host, port }, respond) => {
    if (!isProxy) return;
    event.preventDefault();
    const proxy = `${host}:${port}`;
    const question =
      questions.get(proxy) ?? askForAccount(proxy, platform).finally(() => questions.delete(proxy));
    questions.set(proxy, question);
    void question.then((account) => (account ? respond(account.name, account.password) : respond()));
  });
}
