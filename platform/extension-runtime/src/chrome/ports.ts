/*
 * Keeps the open ends of ports by id, whether this context opened them or another did. `create`
 * makes both kinds, and what arrives for an id is fired on that port's own events. Being in `open`
 * is what makes a port usable, so closing means leaving that map first.
 */
import type { PortTarget, RuntimeWord } from "../protocol.ts";
import { localEvent } from "./events.ts";
import type { RuntimeLink } from "./link.ts";

type PortWord = Extract<RuntimeWord, [`port-${string}`, ...unknown[]]>;

/** The ports that a context has to others of its extension. */
export class Ports {
  private readonly open = new Map<string, ReturnType<Ports["create"]>>();
  private lastPort = 0;

  constructor(
    private readonly link: RuntimeLink,
    private readonly setError: (message: string | undefined, run: () => void) => void,
  ) {}

  connect(target: PortTarget) {
    const portId = String(++this.lastPort);
    const port = this.create(portId, target.name, undefined);
    // Told after `create` has stored the port, so that an answer to it finds the port.
    this.link.tell("port-open", portId, target);
    return port;
  }

  /** Null but for a port that another context has opened, which its listeners get. */
  receive(word: PortWord): object | null {
    const [kind, portId] = word;
    if (kind === "port-open") return this.create(portId, word[3], word[4]);
    const port = this.open.get(portId);
    if (!port) return null;
    if (kind === "port-message") port.onMessage.fire([word[2], port]);
    else {
      // Removed before the listeners run: a `postMessage` from one of them throws, and a
      // `disconnect` tells the runtime nothing.
      this.open.delete(portId);
      this.setError(word[2], () => port.onDisconnect.fire([port]));
    }
    return null;
  }

  private create(portId: string, name: string, sender: unknown) {
    const port = {
      name,
      sender,
      onMessage: localEvent(),
      onDisconnect: localEvent(),
      postMessage: (message: unknown) => {
        if (!this.open.has(portId)) throw new Error("Attempting to use a disconnected port object");
        this.link.tell("port-message", portId, message);
      },
      disconnect: () => {
        // Fires no `onDisconnect` on this side, and a second call does nothing.
        if (this.open.delete(portId)) this.link.tell("port-close", portId);
      },
    };
    this.open.set(portId, port);
    return port;
  }
}
