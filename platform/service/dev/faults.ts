import type { MiddlewareHandler } from "hono";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { ServiceEnv } from "../env.ts";
import { errorBody } from "../refusal.ts";

interface Route {
  method: string;
  /** A path that ends in `*` covers all below it. */
  path: string;
}

export interface Fault extends Route {
  /** The answer has this status instead, and nothing is carried out. */
  status?: number;
  /** The answer comes so much later. */
  delayMs?: number;
  /** The answer never comes, though the request was carried out. */
  lose?: boolean;
  /** How many answers this happens to; without it, until the path or a wider one is set to 0 times. */
  times?: number;
}

interface FaultNews {
  /** Whether the new fault ends the sockets or streams that are open at a path. */
  breaks(path: string): boolean;
}

/** Makes answers of the service fail, so that clients can be tried against it. */
export class Faults {
  private readonly faults = new Set<Fault>();
  private readonly held = new Set<Route & { release: () => void }>();
  private readonly listeners = new Set<(news: FaultNews) => void>();

  /** Calls back when there is a new fault. */
  onSet(listener: (news: FaultNews) => void): void {
    this.listeners.add(listener);
  }

  set(fault: Fault) {
    for (const known of this.faults) if (covers(fault, known)) this.faults.delete(known);
    if (fault.times === 0) {
      for (const answer of this.held) if (covers(fault, answer)) answer.release();
    } else {
      this.faults.add({ ...fault });
      const breaks = (path: string) =>
        fault.status !== undefined && covers(fault, { method: "GET", path });
      for (const listener of this.listeners) listener({ breaks });
    }
  }

  /** What shall happen to the next answer of a route, by the newest fault that covers it. */
  take(method: string, path: string): Fault | null {
    for (const fault of [...this.faults].reverse()) {
      if (!covers(fault, { method, path })) continue;
      if (fault.times !== undefined && --fault.times === 0) this.faults.delete(fault);
      return fault;
    }
    return null;
  }

  /** Waits as long as a fault says, or until the route is mended. */
  async hold({ delayMs }: Fault, method: string, path: string): Promise<void> {
    if (!delayMs) return;
    await new Promise<void>((resolve) => {
      const release = () => {
        clearTimeout(timer);
        this.held.delete(answer);
        resolve();
      };
      const timer = setTimeout(release, delayMs).unref();
      const answer = { method, path, release };
      this.held.add(answer);
    });
  }
}

/** Does to HTTP answers what the faults say. */
export function withFaults(faults: Faults): MiddlewareHandler<ServiceEnv> {
  return async (c, next) => {
    const { method, path } = c.req;
    // Whoever has made everything fail can still read the inbox, and mend it.
    const fault = path.startsWith("/dev/") ? null : faults.take(method, path);
    if (!fault) return next();
    if (fault.status === undefined) await next();
    await faults.hold(fault, method, path);
    if (fault.lose) c.env?.outgoing.destroy();
    if (fault.status === undefined) return;
    return c.json(errorBody("This failure was asked for."), fault.status as ContentfulStatusCode);
  };
}

function covers(pattern: Route, { method, path }: Route): boolean {
  if (pattern.method !== method) return false;
  return pattern.path.endsWith("*")
    ? path.startsWith(pattern.path.slice(0, -1))
    : path === pattern.path;
}
