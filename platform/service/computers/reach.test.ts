import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { obstacleToComputers } from "./reach.ts";

test.runIf(process.platform === "linux")(
  "a connection whose user was not found is looked for again at its next request",
  async () => {
    const server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    const client = connect((server.address() as AddressInfo).port, "127.0.0.1");
    const [peer] = (await once(server, "connection")) as [Socket];
    onTestFinished(() => {
      client.destroy();
      server.close();
    });
    const { localAddress, localPort, remoteAddress, remotePort } = peer;
    const socket = { localAddress, localPort, remoteAddress, remotePort: 1 };
    const request = { headers: { host: "localhost" }, socket };
    const obstacle = () => obstacleToComputers("local", request as never);
    expect(await obstacle()).toContain("own user");
    Object.assign(socket, { remotePort });
    expect(await obstacle()).toBeNull();
  },
);
