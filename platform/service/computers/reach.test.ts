import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { obstacleToComputers } from "./reach.ts";

test.runIf(process.platform === "linux")(
  "a connection whose user was not found is looked for again at its next request, and one that was closed is nobody's",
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

    client.destroy();
    await once(client, "close");
    // What it has sent is still read.
    Object.assign(request, { socket: { ...socket } });
    expect(await obstacle()).toContain("own user");
  },
);
