// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { drmActiveAtom, forensicActiveAtom, hardwareDrmActiveAtom } from "../../policy/securityState";
import { disconnectWebSocket } from "../../realtime/socket";
import type { SessionUser } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { readPopupParams } from "./popupWindow";
import { adoptPopupParams, startPopup } from "./startPopup";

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

it.each([
  ["drm=1&drmHardware=0&forensic=0", [true, false, false]],
  ["drm=1&drmHardware=1&forensic=0", [true, true, false]],
  ["drm=0&drmHardware=0&forensic=1", [false, false, true]],
])("protects a share like the meeting of somebody without an organisation: %s", (query, protections) => {
  window.history.replaceState(null, "", `?${query}`);
  adoptPopupParams();
  const atoms = [drmActiveAtom, hardwareDrmActiveAtom, forensicActiveAtom];
  expect(atoms.map((one) => sharedStore.get(one))).toEqual(protections);
});
