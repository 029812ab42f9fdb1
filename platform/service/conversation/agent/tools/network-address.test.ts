import { isIP } from "node:net";
import { networkInterfaces } from "node:os";
import { expect, test } from "vitest";
import { addressesOf, isInnerAddress } from "./network-address.ts";

const inner = [
  "127.0.0.1",
  "127.8.8.8",
  "0.0.0.0",
  "10.1.2.3",
  "172.31.0.1",
  "192.168.1.1",
  "169.254.169.254",
  "100.64.0.1",
  "224.0.0.1",
  "::1",
  "::",
  "fe80::1%eth0",
  "fd12::1",
  "::ffff:127.0.0.1",
  "::ffff:a00:1",
  "64:ff9b::7f00:1",
  "2002:7f00:1::",
  ...Object.values(networkInterfaces()).flatMap((all) => (all ?? []).map(({ address }) => address)),
];

test.each([
  ...inner.map((address) => [address, true] as const),
  ...["1.1.1.1", "172.32.0.1", "::ffff:1.1.1.1", "2606:4700::1111"].map(
    (address) => [address, false] as const,
  ),
])("%s is inside: %s", (address, isInner) => {
  expect(isInnerAddress({ address, family: isIP(address) })).toBe(isInner);
});

test.each(["one.localhost", "LOCALHOST.", "[::1]", "2130706433", "0x7f.1"])(
  "%s is this machine, however it is written",
  async (host) => {
    const { hostname } = new URL(`http://${host}`);
    expect((await addressesOf(hostname)).every(isInnerAddress)).toBe(true);
  },
);
