import type { RuntimeLink } from "./link.ts";
import { isInFilter, type UrlFilter } from "./url-filter.ts";

// biome-ignore lint/suspicious/noExplicitAny: each event has values of its own
export type Listener = (...values: any[]) => unknown;

/** As `chrome.….on…`. The runtime sends only what somebody listens to. */
export class ChromeEvent {
  /** Each with which pages it wants to hear of, if it says so. */
  private readonly listeners = new Map<Listener, UrlFilter | null>();

  constructor(
    private readonly link: RuntimeLink,
    private readonly name: string,
  ) {}

  readonly addListener = (listener: Listener, filter?: Partial<UrlFilter>) => {
    if (this.listeners.size === 0) this.link.tell("listen", this.name);
    this.listeners.set(listener, filter?.url ? { url: filter.url } : null);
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
    return Array.from(this.listeners, ([listener, filter]) => {
      try {
        if (filter && !isInFilter(filter, values[0] as { url: string })) return undefined;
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
