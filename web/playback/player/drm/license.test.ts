import { expect, test } from "vitest";
import { keyIdFromKeyUri, keyIdOfDecryptData, licenseBindingFor, licenseUrlWithKid } from "./license";

const KID = "0123456789abcdef0123456789abcdef";

test.each([
  ["local", undefined, "&room=7"],
  ["mediamtx", KID, `&stream=s%2F1&kid=${KID}`],
])("the license URL of a %s source names what is watched", (damType, kid, tail) => {
  const binding = licenseBindingFor({ damType, assetId: "s/1", roomId: "7", meetingId: "a b" });
  expect(licenseUrlWithKid({ licenseUrl: "https://l.example/?a=1&b" }, binding, kid)).toBe(
    `/api/v1/drm/license?url=https%3A%2F%2Fl.example%2F%3Fa%3D1%26b&meeting=a%20b${tail}`,
  );
});

test.each([
  ["after the content id", `skd://ffffffff-ffff-ffff-ffff-ffffffffffff:${KID.toUpperCase()}`, KID],
  ["as a UUID", "skd://01234567-89ab-cdef-0123-456789abcdef", KID],
  ["nowhere", "skd://host:0123", undefined],
])("a key URI has its key id %s", (_where, uri, kid) => expect(keyIdFromKeyUri(uri)).toBe(kid));

test("the key id of the media comes before that of the URI", () => {
  const keyId = Uint8Array.from({ length: 16 }, (_, index) => index);
  expect(keyIdOfDecryptData({ keyId, uri: `skd://${KID}` })).toBe("000102030405060708090a0b0c0d0e0f");
});
