// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { disconnectWebSocket } from "../../realtime/socket";
import type { SessionUser } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { readPopupParams } from "./popupWindow";
import { startPopup } from "./startPopup";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

it.each([
  ["the same person", "iris", "userId=iris", true],
  ["somebody else, who is to stay signed in", "noel", "userId=iris&authcode=c", false],
  ["somebody else, while no code could be made", "noel", "userId=iris", false],
])("knows whether the browser is signed in as in the meeting: %s", async (_who, id, query, isSame) => {
  vi.spyOn(authApi, "getMe").mockResolvedValue({ id } as SessionUser);
  const unsubscribe = sharedStore.sub(dialogRegistryAtom, () =>
    sharedStore.get(dialogRegistryAtom).confirm?.onCancel?.(),
  );
  expect(await startPopup(readPopupParams(new URLSearchParams(query)))).toBe(isSame);
  unsubscribe();
  disconnectWebSocket();
});
