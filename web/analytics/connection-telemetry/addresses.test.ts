import { expect, test } from "vitest";
import { addressClassOf, hostOfUrl } from "./addresses";

test.each([
  ["192.168.1.10", "private"],
  ["8.8.8.8", "public"],
  ["100.64.0.1", "private"],
  ["198.19.255.255", "private"],
  ["198.20.0.1", "public"],
  ["0.0.0.0", "private"],
  ["01.2.3.4", "private"],
  ["127.0.0.1", "loopback"],
  ["::1", "loopback"],
  ["::", "private"],
  ["::ffff:10.0.0.1", "private"],
  ["::ffff:8.8.8.8", "public"],
  ["2002:0808:0808::1", "public"],
  ["2002:0a00:0001::1", "private"],
  ["64:ff9b::808:808", "public"],
  ["2001:db8::1", "private"],
  ["fd00::1", "private"],
  ["febf::1", "private"],
  ["ff02::1", "private"],
  ["[2606:4700::1111]", "public"],
  ["1::2::3", "private"],
  ["1:2:3:4:5:6:7:8::", "private"],
  ["0a1b2c3d-0a1b-0a1b-0a1b-0a1b2c3d4e5f.local", "mdns"],
  ["", "unknown"],
  ["my-host", "unknown"],
])("%s is %s", (address, expected) => expect(addressClassOf(address)).toBe(expected));

test.each([
  ["wss://janus.example.com:8989/janus", "janus.example.com"],
  ["ws://10.0.0.1:8188", undefined],
  ["ws://[fd00::1]:8188", undefined],
  ["janus", undefined],
])("the host of %s", (url, host) => expect(hostOfUrl(url)).toBe(host));
