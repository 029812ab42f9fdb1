import type { BridgeListener, BridgeScope } from "../../contract.ts";
import { buildHelpers } from "../../key-rule.ts";
import { createValueCodec, type ValueCodec } from "../../values.ts";
import { splitText } from "../keys/split-text.ts";

/** A page's call on its way to the program, and what the program sends to the page. */
export type PageCall =
  | ["request" | "requestFile", id: number, channel: string, values: unknown[]]
  | ["message", channel: string, value: unknown];
export type ProgramCall =
  | ["answer", id: number, value?: unknown]
  | ["failure", id: number, message: string]
  | ["event", channel: string, values: unknown[]];

/**
 * Addresses below this path reach the program, whatever the page's origin. A page can list the
 * addresses that it has asked for, so the secret is in a header.
 */
export const programPath = "/.program-call/";

/** What takes the place of something that a page's script wants to fetch; the rest of the path says what that is. */
export const standInPath = `${programPath}stand-in/`;

/** Only such an origin has a path of its own. */
const originlessPages = "https://program-call.invalid";

/**
 * The bridge script in its surroundings, to run before a page's own scripts. Its calls pass through
 * the agent's world as events with a secret name, so no other code of the page can make any.
 */
export function bridgeSource(bridge: string, secret: string): string {
  const address = JSON.stringify([programPath, originlessPages]);
  return `(() => {
    if (window.top !== window) return;
    ${buildHelpers};
    const scope = (${createBridgeScope})((${createValueCodec})(), "${secret}", ...${address});
    (function (transport, expose, pathForFile) {
      ${bridge}
    })(scope.transport, scope.expose, scope.pathForFile);
  })()`;
}

/** The script that passes the calls on, in the agent's world. */
export function relaySource(secret: string): string {
  return `(() => { ${buildHelpers}; (${runRelay})("${secret}", ${splitText}) })()`;
}

function runRelay(secret: string, split: typeof splitText) {
  if (window.top !== window) return;
  const { hostReport } = globalThis as unknown as { hostReport(text: string): void };
  addEventListener(`${secret}-out`, (event) => {
    const pieces = split((event as CustomEvent<string>).detail);
    const last = pieces.pop();
    for (const piece of pieces) hostReport(`+${piece}`);
    hostReport(`=${last}`);
  });
  let begun = "";
  const deliver = (piece: string, isLast: boolean) => {
    begun += piece;
    if (!isLast) return;
    const detail = begun;
    begun = "";
    dispatchEvent(new CustomEvent(`${secret}-in`, { detail }));
  };
  Object.assign(globalThis, { deliver });
}

function createBridgeScope(
  codec: ValueCodec,
  secret: string,
  syncPath: string,
  originless: string,
): BridgeScope {
  // The page may replace any global and any method later on, and would get to know the secret.
  const { CustomEvent, XMLHttpRequest, dispatchEvent, queueMicrotask } = window;
  const { open, setRequestHeader, send } = XMLHttpRequest.prototype;
  const { apply } = Reflect;
  const readerOf = <Type extends object, Name extends keyof Type>(
    type: { prototype: Type },
    name: Name,
  ) => {
    const { get } = Object.getOwnPropertyDescriptor(type.prototype, name) as { get(): Type[Name] };
    return (object: Type): Type[Name] => apply(get, object, []);
  };
  const detailOf = readerOf(CustomEvent, "detail");
  const responseTextOf = readerOf(XMLHttpRequest, "responseText");
  const idOf = readerOf(UIEvent, "detail");
  const inputOf = readerOf(MouseEvent, "relatedTarget");
  const filesOf = readerOf(HTMLInputElement, "files");
  const pending = new Map<
    number,
    [resolve: (value: unknown) => void, reject: (e: Error) => void]
  >();
  const listeners = new Map<string, BridgeListener[]>();
  let lastId = 0;

  // Each part has a text of its own, because the page may decide how its lists are written.
  const call = (...message: PageCall) => {
    let detail = codec.encode(message[0]);
    for (let index = 1; index < message.length; index++) {
      const text = codec.encode(message[index]);
      if (text) detail += `,${text}`;
    }
    const options = { __proto__: null, detail: `[${detail}]` } as CustomEventInit;
    dispatchEvent(new CustomEvent(`${secret}-out`, options));
  };

  const receive = (message: ProgramCall) => {
    if (message[0] === "event") {
      for (const listener of [...(listeners.get(message[1]) ?? [])]) listener({}, ...message[2]);
      return;
    }
    const [kind, id, value] = message;
    const [resolve, reject] = pending.get(id) ?? [];
    pending.delete(id);
    if (kind === "answer") resolve?.(value);
    else reject?.(new Error(value));
  };
  addEventListener(`${secret}-in`, (event) => {
    const message = codec.decode(detailOf(event as CustomEvent)) as ProgramCall;
    // While the event lasts, all that the page runs can read its name.
    queueMicrotask(() => receive(message));
  });

  addEventListener(`${secret}-file`, (event) => {
    const id = idOf(event as MouseEvent);
    const file = filesOf(inputOf(event as MouseEvent) as HTMLInputElement)?.[0];
    queueMicrotask(() => receive(["answer", id, file]));
  });
  const ask = (kind: "request" | "requestFile", channel: string, values: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      const id = ++lastId;
      pending.set(id, [resolve, reject]);
      call(kind, id, channel, values);
    });

  return {
    transport: {
      request: (channel, ...values) => ask("request", channel, values),
      requestFile: (channel, ...values) => ask("requestFile", channel, values) as Promise<File>,
      message: (channel, value) => call("message", channel, value),
      requestSync(channels) {
        const origin = location.origin === "null" ? originless : location.origin;
        const request = new XMLHttpRequest();
        const address = `${origin}${syncPath}${encodeURIComponent(channels.join())}`;
        apply(open, request, ["GET", address, false]);
        apply(setRequestHeader, request, ["Accept", secret]);
        apply(send, request, []);
        return (codec.decode(responseTextOf(request)) ?? []) as unknown[];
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
