import type { HttpBindings } from "@hono/node-server";

/** What hono hands to the routes beside the request. */
export interface ServiceEnv {
  /** Missing for a request that came on a web socket, and when a test calls the app without a server. */
  Bindings: HttpBindings | undefined;
  Variables: {
    /** The user or computer that asks. */
    identity: string;
    /** When the token ends by which they ask. */
    tokenExpiresAt: number;
    /** The space whose files an API key opens, for a request that comes with one. It has no identity. */
    spaceOfKey?: string;
  };
}
