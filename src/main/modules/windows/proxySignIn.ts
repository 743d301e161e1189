import { type AuthInfo, app, BrowserWindow } from "electron";
import { PROXY_PAGE } from "../core/app";
import { createLogger } from "../core/logging";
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
    // The system's title bar takes its height from the page otherwise. A long host needs a fourth line.
    useContentSize: true,
    width: 400,
    height: 360,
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

type Respond = (name?: string, password?: string) => void;

/** By proxy. A page sends many requests at once. */
const questions = new Map<string, Promise<Account | null>>();
/** What was entered last for each proxy. Stays in memory. */
const accounts = new Map<string, Account>();
/** A proxy that asks again has refused the account. */
const usedForUpdates = new WeakSet<Account>();

const respondWith = (respond: Respond, account: Account | null | undefined) =>
  account ? respond(account.name, account.password) : respond();

/**
 * A company's proxy may ask for a name and password. Windows computers in a domain sign in by themselves; without an
 * answer, all others could not load a single page. A wrong answer makes the proxy ask again.
 */
export function answerProxies(platform: NodeJS.Platform = process.platform): void {
  app.on("login", (event, _contents, _request, { isProxy, host, port }, respond) => {
    if (!isProxy) return;
    event.preventDefault();
    const proxy = `${host}:${port}`;
    const question =
      questions.get(proxy) ?? askForAccount(proxy, platform).finally(() => questions.delete(proxy));
    questions.set(proxy, question);
    void question.then((account) => {
      if (account) accounts.set(proxy, account);
      respondWith(respond, account);
    });
  });
}

/**
 * The update client has a session of its own, which proxies ask anew. It gets what the person has entered for the pages:
 * a check in the background opens no window.
 */
export async function answerProxyOfUpdates(
  { isProxy, host, port }: AuthInfo,
  respond: Respond,
): Promise<void> {
  const proxy = `${host}:${port}`;
  await questions.get(proxy);
  const account = isProxy ? accounts.get(proxy) : undefined;
  const isNew = account && !usedForUpdates.has(account);
  if (isNew) usedForUpdates.add(account);
  respondWith(respond, isNew ? account : null);
}
