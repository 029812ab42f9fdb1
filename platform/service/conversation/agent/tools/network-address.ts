import dns from "node:dns";
import { BlockList, isIP } from "node:net";
import { networkInterfaces } from "node:os";

export interface HostAddress {
  address: string;
  family: number;
}

/** Where no public site can be, by the registries of the Internet. */
const innerNetworks = [
  "0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 127.0.0.0/8 169.254.0.0/16 172.16.0.0/12 192.0.0.0/24",
  "192.168.0.0/16 198.18.0.0/15 224.0.0.0/4 240.0.0.0/4",
  "::/128 ::1/128 fc00::/7 fe80::/10 fec0::/10 ff00::/8",
  // These carry an address of the older kind, which could be any of the above.
  "64:ff9b::/96 64:ff9b:1::/48 2002::/16 2001::/32 ::/96",
]
  .join(" ")
  .split(" ");

/** Whether an address leads to this machine or its network, and not to a public site. */
export function isInnerAddress({ address, family }: HostAddress): boolean {
  const list = new BlockList();
  const own = Object.values(networkInterfaces()).flatMap((found) => found ?? []);
  for (const network of [...innerNetworks, ...own.flatMap(({ cidr }) => cidr ?? [])]) {
    const [start = "", length] = network.split("/");
    list.addSubnet(start, Number(length), isIP(start) === 6 ? "ipv6" : "ipv4");
  }
  return list.check(address.replace(/%.*$/, ""), family === 6 ? "ipv6" : "ipv4");
}

/** All addresses of a host. Whoever connects has to use these: the next question could get others. */
export async function addressesOf(hostname: string): Promise<HostAddress[]> {
  const host = hostname.replace(/^\[|\]$/g, "").replace(/\.$/, "");
  const family = isIP(host);
  if (family) return [{ address: host, family }];
  // Not every system knows these names.
  if (/(^|\.)localhost$/i.test(host)) return [{ address: "127.0.0.1", family: 4 }];
  return dns.promises.lookup(host, { all: true });
}
