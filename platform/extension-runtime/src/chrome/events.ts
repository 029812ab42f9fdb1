import type { RuntimeLink } from "./link.ts";

// biome-ignore lint/suspicious/noExplicitAny: each event has values of its own
export type Listener = (...values: any[]) => unknown;

/** As `chrome.….on…`. The runtime sends only what somebody listens to. */
export class ChromeEvent {
  private readonly listeners = new Set<Listener>();

  constructor(
    private readonly link: RuntimeLink,
    private readonly name: string,
  ) {}

  readonly addListener = (listener: Listener) => {
    if (this.listeners.size === 0) this.link.tell("listen", this.name);
    this.listeners.add(listener);
  };

  readonly removeListener = (listener: Listener) => {
    if (this.listeners.delete(listener) && this.listeners.size === 0) {
      this.link.tell("unlisten", this.name);
    }
  };

  readonly hasListener = (listener: Listener) => this.listeners.has(listener);
  readonly hasListeners = () => this.listeners.size > 0;

  /** Answers what each listener has. One that throws keeps nothing from the others. */
  fire(values: unknown[]): unknown[] {
    return Array.from(this.listeners, (listener) => {
      try {
        return listener(...values);
      } catch (error) {
        reportError(error);
        return undefined;
      }
    });
  }
}

/** Of a port, which the runtime need not know. */
export function localEvent(): ChromeEvent {
  return new ChromeEvent({ tell() {} } as unknown as RuntimeLink, "");
}
