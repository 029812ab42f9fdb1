import type { BridgeListener, BridgeScope } from "../contract.ts";
import { buildHelpers } from "../key-rule.ts";
import { createValueCodec, type ValueCodec } from "../values.ts";

/** A page's call on its way to the program, and what the program sends to the page. */
export type PageCall =
  | ["request", id: number, channel: string, values: unknown[]]
  | ["message", channel: string, value: unknown];
export type ProgramCall =
  | ["answer", id: number, value: unknown]
  | ["failure", id: number, message: string]
  | ["event", channel: string, values: unknown[]];

/** Addresses below this path reach the program, whatever the page's origin. */
export const programPath = "/.program-call/";

/** Only such an origin has a path of its own. */
const originlessPages = "https://program-call.invalid";

/**
 * The bridge script in its surroundings, to run before a page's own scripts. Its calls pass through
 * the agent's world as events with a secret name, so no other code of the page can make any.
 */
export function bridgeSource(bridge: string, secret: string): string {
  const address = JSON.stringify([programPath + secret, originlessPages]);
  return `(() => {
    if (window.top !== window) return;
    ${buildHelpers};
    const scope = (${createBridgeScope})((${createValueCodec})(), "${secret}", ...${address});
    (function (transport, expose, pathForFile) {
      ${bridge}
    })(scope.transport, scope.expose, scope.pathForFile);
  })()`;
}

/** Runs in the agent's world and passes the calls on. */
export function runBridgeRelay(secret: string) {
  if (window.top !== window) return;
  const { hostReport } = globalThis as unknown as { hostReport(text: string): void };
  addEventListener(`${secret}-out`, (event) => hostReport((event as CustomEvent<string>).detail));
  const deliver = (detail: string) => dispatchEvent(new CustomEvent(`${secret}-in`, { detail }));
  Object.assign(globalThis, { deliver });
}

function createBridgeScope(
  codec: ValueCodec,
  secret: string,
  syncAddress: string,
  originless: string,
): BridgeScope {
  // The page may replace any global later on.
  const { CustomEvent, XMLHttpRequest, dispatchEvent } = window;
  const pending = new Map<
    number,
    [resolve: (value: unknown) => void, reject: (e: Error) => void]
  >();
  const listeners = new Map<string, BridgeListener[]>();
  let lastId = 0;

  const call = (message: PageCall) =>
    dispatchEvent(new CustomEvent(`${secret}-out`, { detail: codec.encode(message) }));

  addEventListener(`${secret}-in`, (event) => {
    const message = codec.decode((event as CustomEvent<string>).detail) as ProgramCall;
    if (message[0] === "event") {
      for (const listener of [...(listeners.get(message[1]) ?? [])]) listener({}, ...message[2]);
      return;
    }
    const [kind, id, value] = message;
    const [resolve, reject] = pending.get(id) ?? [];
    pending.delete(id);
    if (kind === "answer") resolve?.(value);
    else reject?.(new Error(value));
  });

  return {
    transport: {
      request: (channel, ...values) =>
        new Promise((resolve, reject) => {
          const id = ++lastId;
          pending.set(id, [resolve, reject]);
          call(["request", id, channel, values]);
        }),
      message: (channel, value) => {
        call(["message", channel, value]);
      },
      requestSync(channel) {
        const origin = location.origin === "null" ? originless : location.origin;
        const request = new XMLHttpRequest();
        request.open("GET", `${origin}${syncAddress}/${encodeURIComponent(channel)}`, false);
        request.send();
        return codec.decode(request.responseText);
      },
      listen(channel, handler) {
        listeners.set(channel, [...(listeners.get(channel) ?? []), handler]);
      },
      stopListening(channel, handler) {
        const left = listeners.get(channel)?.filter((listener) => listener !== handler) ?? [];
        listeners.set(channel, left);
      },
    },
    expose(globalName, value) {
      Object.defineProperty(globalThis, globalName, { value, enumerable: true });
    },
    pathForFile(file) {
      const answer = {
        path: "",
        pathForFile(_file: File) {
          // biome-ignore lint/suspicious/noDebugger: the program answers in the pause, see file-paths.ts
          debugger;
        },
      };
      if (file) answer.pathForFile(file);
      return answer.path;
    },
  };
}
