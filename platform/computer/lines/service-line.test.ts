import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import {
  computerPath,
  computerRefused,
  maxComputerMessageBytes,
} from "#shared/types/computer-line.ts";
import type { Computer } from "../computer.ts";
import { ServiceLine } from "./service-line.ts";
import { ServiceOwner } from "./service-owner.ts";

async function serve(host: string, port = 0, autoPong = true) {
  const server = new WebSocketServer({ host, port, path: computerPath, autoPong });
  onTestFinished(() => {
    for (const client of server.clients) client.terminate();
    server.close();
  });
  await once(server, "listening");
  return server;
}

test("a stranger at the service's port learns nothing and asks for nothing, and the service alone removes the computer", async () => {
  const server = await serve("127.0.0.1");
  const { port } = server.address() as AddressInfo;
  const other = await serve("::1", port).catch(() => null);
  const heard: string[] = [];
  for (const each of [server, other]) {
    each?.on("connection", (socket) => {
      socket.on("message", (data) => heard.push(JSON.parse(String(data)).type));
      socket.send('{"type":"rpc","id":"1","method":"answers"}');
    });
  }
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const [answers, onRemoved, mayBe] = [vi.fn(), vi.fn(), vi.fn(() => false)];
  const line = new ServiceLine(
    { methods: { answers }, report: {}, forget() {} } as unknown as Computer,
    Object.assign(new ServiceOwner(), { mayBe }),
    { onRemoved },
  );
  onTestFinished(() => line.close());
  const nextPeer = async (): Promise<WebSocket> => {
    const connected = once(server, "connection");
    vi.advanceTimersByTime(4000);
    return (await connected)[0];
  };
  const url = `http://localhost:${port}`;
  line.connect({ url, computerId: "c", token: "secret", isMachineToken: true });
  const hasty = await nextPeer();
  hasty.close(computerRefused.computer);
  await once(hasty, "close");
  await once(await nextPeer(), "close");
  expect(mayBe).toHaveBeenCalled();

  mayBe.mockReturnValue(true);
  const otherService = await nextPeer();
  await vi.waitFor(() => expect(heard).toEqual(["hello"]));
  expect(answers).not.toHaveBeenCalled();
  otherService.close(computerRefused.token);
  await once(otherService, "close");
  const service = await nextPeer();
  await vi.waitFor(() => expect(heard).toEqual(["hello", "hello"]));
  expect(onRemoved).not.toHaveBeenCalled();
  service.close(computerRefused.computer);
  await vi.waitFor(() => expect(onRemoved).toHaveBeenCalled());
});

test("nobody carries out what a stranger has sent and left", async () => {
  const server = await serve("127.0.0.1", 0, false);
  const [answers, onRemoved] = [vi.fn(), vi.fn()];
  const line = new ServiceLine(
    { methods: { answers }, report: {}, forget() {} } as unknown as Computer,
    // Linux lists no owner for a connection that was closed.
    Object.assign(new ServiceOwner(), { mayBe: () => true }),
    { onRemoved },
  );
  onTestFinished(() => line.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  line.connect({ url, computerId: "c", token: "secret", isMachineToken: true });
  const [socket] = await once(server, "connection");
  await once(socket, "message");
  socket.send('{"type":"rpc","id":"1","method":"answers"}');
  socket.close(computerRefused.computer);
  await once(socket, "close");
  expect([answers.mock.calls, onRemoved.mock.calls]).toEqual([[], []]);
});

test("an answer that is too long for the service says so, and the line stays", async () => {
  const server = await serve("127.0.0.1");
  const answers = ({ length }: { length: number }) => "é".repeat(length);
  const line = new ServiceLine(
    { methods: { answers }, report: {}, forget() {} } as unknown as Computer,
    Object.assign(new ServiceOwner(), { mayBe: () => true }),
  );
  onTestFinished(() => line.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  line.connect({ url, computerId: "c", token: "secret", isMachineToken: true });
  const [socket] = await once(server, "connection");
  await once(socket, "message");
  const ask = async (length: number) => {
    const params = { length };
    socket.send(JSON.stringify({ type: "rpc", id: "1", method: "answers", params }));
    return JSON.parse(String((await once(socket, "message"))[0]));
  };
  const { error } = await ask(maxComputerMessageBytes / 2);
  expect(error).toMatch(/^The answer is too long: it has 33 MB, and 32 MB /);
  expect(await ask(2)).toEqual({ type: "rpc-response", id: "1", result: "éé" });
});

test("after the first answer the service belongs to that user, the computer's own, root, or nobody who is listed", () => {
  const folder = mkdtempSync(join(tmpdir(), "owner-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "service-owner");
  const own = String(process.getuid?.());
  const trusted = () =>
    ["77701", "77702", own, "0", "none"].filter((owner) => new ServiceOwner(file).mayBe(owner));
  expect(trusted()).toHaveLength(5);
  new ServiceOwner(file).note("77701");
  new ServiceOwner(file).note("77702");
  expect(trusted()).toEqual(["77701", own, "0", "none"]);
  new ServiceOwner(file).forget();
  expect(trusted()).toHaveLength(5);
  new ServiceOwner(file).note("none");
  expect(trusted()).toEqual([own, "0", "none"]);
});
