import { onTestFinished } from "vitest";
import type { ComputerCall, ServerLinkState } from "../../../types/computer-line.ts";
import { daemonAway } from "../../../types/failure-codes.ts";
import { Listeners } from "../../ground/stores/listeners.ts";
import { installMemoryBridge } from "../../platforms/bridge/memory-bridge.ts";
import { type FakeStores, testAuth, testRuntime } from "../../testing.ts";
import { DesktopComputer } from "./desktop-computer.ts";

type Answer = { result?: unknown; error?: string } | null;

/** Plays the daemon and the shell's line to it, until the test ends. */
class FakeDaemon {
  readonly said = new Listeners<{ type: string } & Record<string, unknown>>();
  readonly calls: ComputerCall[] = [];
  readonly link: ServerLinkState = { hasMachineToken: false, usable: false, socketPhase: "closed" };
  /** Answers of methods in the place of the usual ones; null for silence. */
  readonly answers: Record<string, Answer> = {};
  connected = true;
  storedToken: string | null = null;

  constructor() {
    const before = window.tovaneComputer;
    window.tovaneComputer = {
      send: (call) => {
        this.calls.push(call);
        const answer = this.answers[call.method] ?? this.answer(call);
        const isSilent = this.answers[call.method] === null;
        if (!isSilent) queueMicrotask(() => this.reply(call.id, answer));
      },
      onMessage: this.said.add,
    };
    onTestFinished(() => {
      window.tovaneComputer = before;
    });
  }

  reply(id: string, answer: Answer) {
    this.said.send({ type: "rpc-response", id, ...answer });
  }

  setConnected(connected: boolean) {
    this.connected = connected;
    this.said.send({ type: "daemon-status", connected });
  }

  callsOf(method: string): ComputerCall[] {
    return this.calls.filter((call) => call.method === method);
  }

  private answer({ method, params }: ComputerCall): Answer {
    if (!this.connected) return { error: daemonAway };
    if (method === "computer.getServerLinkState") return { result: { ...this.link } };
    if (method === "computer.setServerCredentials") {
      const { computerId, machineToken } = params as Record<string, string>;
      const hasMachineToken = Boolean(machineToken);
      Object.assign(this.link, { computerId, hasMachineToken, usable: true, socketPhase: "open" });
    }
    return { result: null };
  }
}

/** A device with its daemon, whose requests to the service `answer` serves. */
export function testDevice(
  answer: (path: string, body: Record<string, unknown>) => object | number | Promise<object>,
  fakes: FakeStores = {},
) {
  const daemon = new FakeDaemon();
  installMemoryBridge({
    platform: "linux",
    device: {
      getId: async () => "device",
      getName: async () => "Desk",
      getMachineToken: async () => daemon.storedToken,
    },
    daemon: {
      getStatus: async () => ({
        connected: daemon.connected,
        metadata: null,
        bootstrapError: null,
      }),
    },
  });
  const fetch: typeof globalThis.fetch = async (url, init) => {
    const given = await answer(new URL(String(url)).pathname, JSON.parse(String(init?.body)));
    return typeof given === "number" ? new Response("{}", { status: given }) : Response.json(given);
  };
  const space = { currentSpaceId: "a" };
  const runtime = testRuntime({ space, ...fakes }, { auth: testAuth("user-token"), fetch });
  const computer = new DesktopComputer(runtime);
  Object.assign(runtime, { computer });
  onTestFinished(() => computer.close());
  return { computer, daemon, runtime, space };
}
