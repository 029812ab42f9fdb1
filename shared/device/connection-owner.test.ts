import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { findOwnListener } from "./connection-owner.ts";

// Most servers name no address. Where there is IPv6, they listen there for both.
test.each(["127.0.0.1", undefined])("a server that listens at %s is found there", async (host) => {
  const server = createServer((_, answer) => answer.end("Hello")).listen(0, host);
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const found = await findOwnListener(port);
  const name = found === "::1" ? "[::1]" : found;
  expect(await (await fetch(`http://${name}:${port}`)).text()).toBe("Hello");
  server.close();
  expect(await findOwnListener(port)).toBeNull();
});
