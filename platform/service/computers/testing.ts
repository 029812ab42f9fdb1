import { once } from "node:events";
import { join } from "node:path";
import { expect, vi } from "vitest";
import WebSocket from "ws";
import { answerCall, type Methods } from "#platform/computer/calls.ts";
import { fileMethods } from "#platform/computer/files/file-methods.ts";
import { keepingMethods } from "#platform/computer/files/keeping-methods.ts";
import { KeptEntries } from "#platform/computer/files/kept-entries.ts";
import { transferMethods } from "#platform/computer/files/transfer-methods.ts";
import { Places } from "#platform/computer/places.ts";
import { commandMethods } from "#platform/computer/shells/command-methods.ts";
import type {
  ComputerReport,
  ComputerToService,
  ServiceToComputer,
} from "#shared/types/computer-line.ts";
import type { TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";

export const testReport: ComputerReport = {
  config: '{"canRunProcesses":true}',
  platform: "linux",
  os_username: "anna",
  workspace_path: "/home/anna",
  current_daemon_version: "1",
};

/** Registers a device as its user's page does. */
export async function registerDevice(
  url: string,
  { spaceId, token }: Pick<TestUser, "spaceId" | "token">,
  device: object = {},
): Promise<{ id: string; machineToken: string }> {
  const description = { platform: "linux", label: "Laptop", deviceId: "laptop", ...device };
  const route = `POST /spaces/${spaceId}/computers/register`;
  const { status, body } = await ask(url, route, description, token);
  if (status !== 200) throw new Error(`${status} ${JSON.stringify(body)}`);
  return body;
}

type Call = Extract<ServiceToComputer, { type: "rpc" }>;

interface TestHello {
  computerId: string;
  token: string;
  report?: ComputerReport;
}

/** The program of a computer, which answers as its test says. */
export async function openTestComputer(
  url: string,
  hello: TestHello,
  answer: (call: Call, send: (message: ComputerToService) => void) => void = () => {},
  options?: WebSocket.ClientOptions,
) {
  const socket = new WebSocket(`${url.replace("http", "ws")}/ws/computer`, options);
  const received: ServiceToComputer[] = [];
  const send = (message: ComputerToService) => socket.send(JSON.stringify(message));
  const closed = new Promise<number>((resolve) => socket.once("close", resolve));
  socket.on("message", (data) => {
    const message: ServiceToComputer = JSON.parse(String(data));
    received.push(message);
    if (message.type === "rpc") answer(message, send);
  });
  await once(socket, "open");
  send({ type: "hello", report: testReport, ...hello });
  await Promise.race([once(socket, "message"), closed]);
  return { socket, received, closed, send };
}

/** A device whose disk is a folder. Its trash lies there in "state/trash". */
export async function openTestDisk(
  url: string,
  hello: TestHello,
  folder: string,
  ownMethods: (methods: Methods) => Methods = () => ({}),
) {
  const places = new Places(folder);
  const kept = new KeptEntries(join(folder, "state/trash"));
  const methods = {
    ...fileMethods(places),
    ...keepingMethods(places, kept),
    ...transferMethods(places, kept),
    ...commandMethods(places, async () => ({ PATH: process.env.PATH ?? "" })),
    "fs.watchRoot": () => ({ success: true }),
  };
  Object.assign(methods, ownMethods({ ...methods }));
  const computer = await openTestComputer(url, hello, (call, send) => {
    const context = {
      caller: { isBusy: false, send },
      signal: new AbortController().signal,
      sendPiece: async (data: string) => send({ type: "rpc-part", id: call.id, data }),
    };
    void answerCall(methods, call, context).then(send);
  });
  // As when its program ends.
  void computer.closed.then(() => {
    for (const tree of kept.arriving.values()) void tree.close();
  });
  return computer;
}

/** The token of another computer of the space, with which an agent works there. */
export async function computersTokenFor(
  url: string,
  user: Parameters<typeof registerDevice>[1],
): Promise<string> {
  const other = { deviceId: "other" };
  const { id: computerId, machineToken } = await registerDevice(url, user, other);
  const computer = await openTestComputer(url, { computerId, token: machineToken });
  computer.send({ type: "rpc", id: "1", method: "computer.createApiToken", params: {} });
  const given = () => computer.received.find((message) => message.type === "rpc-response");
  await vi.waitFor(() => expect(given()).toBeTruthy());
  computer.socket.close();
  return (given() as { result: { token: string } }).result.token;
}
