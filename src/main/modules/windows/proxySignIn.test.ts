import type { EventEmitter } from "node:events";
import { beforeEach, expect, test, vi } from "vitest";
import { answerProxies, answerProxyOfUpdates } from "./proxySignIn";

const electron = vi.hoisted(() => ({
  app: undefined as unknown as EventEmitter,
  windows: [] as { options: { modal?: boolean }; close(): void; submit(account: object): void }[],
}));

vi.mock("electron", async () => {
  const { EventEmitter: Emitter } = await import("node:events");
  electron.app = Object.assign(new Emitter(), { getAppPath: () => "" });
  return {
    app: electron.app,
    BrowserWindow: class extends Emitter {
      submit = (_account: object) => {};
      webContents = { executeJavaScript: () => new Promise((resolve) => (this.submit = resolve)) };
      loadFile = async () => {};
      isDestroyed = () => false;
      destroy = () => {};
      close = () => this.emit("closed");
      constructor(readonly options: object) {
        super();
        electron.windows.push(this);
      }
    },
  };
});

vi.mock("../core/sendToMainWindow", () => ({ usableMainWindow: () => ({}) }));

beforeEach(() => {
  electron.app.removeAllListeners();
  electron.windows.length = 0;
});

test.each([
  ["win32", true],
  ["darwin", false],
] as const)("on %s the question blocks the main window: %s", (platform, isModal) => {
  answerProxies(platform);
  electron.app.emit("login", { preventDefault() {} }, {}, {}, { isProxy: true, host: platform }, () => {});
  expect(electron.windows[0]?.options.modal).toBe(isModal);
});

test("a proxy's question is asked once for all requests, and a web server's is left alone", async () => {
  answerProxies();
  const ask = (isProxy: boolean) => {
    const respond = vi.fn();
    electron.app.emit(
      "login",
      { preventDefault() {} },
      {},
      {},
      { isProxy, host: "proxy", port: 3128 },
      respond,
    );
    return respond;
  };
  const responses = [ask(true), ask(true)];
  const other = ask(false);
  const askForUpdates = () => {
    const respond = vi.fn();
    const proxy = { isProxy: true, host: "proxy", port: 3128, scheme: "basic", realm: "" };
    void answerProxyOfUpdates(proxy, respond);
    return respond;
  };
  const update = askForUpdates();
  await vi.waitFor(() => expect(electron.windows).toHaveLength(1));
  await new Promise((resolve) => setTimeout(resolve));
  electron.windows[0]?.submit({ name: "iris", password: "secret" });
  await vi.waitFor(() => expect(responses[1]).toHaveBeenCalled());
  expect(responses.map(({ mock }) => mock.calls)).toEqual([[["iris", "secret"]], [["iris", "secret"]]]);
  expect(other).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(update).toHaveBeenCalledExactlyOnceWith("iris", "secret"));
  // The proxy has refused it.
  const updateAgain = askForUpdates();
  await vi.waitFor(() => expect(updateAgain).toHaveBeenCalledExactlyOnceWith());

  const refused = ask(true);
  await vi.waitFor(() => expect(electron.windows).toHaveLength(2));
  electron.windows[1]?.close();
  await vi.waitFor(() => expect(refused).toHaveBeenCalledExactlyOnceWith());
});
