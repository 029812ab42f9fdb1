import { isNetworkError } from "../../../http/network-error.ts";
import { isLoopbackHost, parseUrl } from "../../../url/own-addresses.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SocketRequests } from "../realtime/socket-requests.ts";
import { takeReplySeat } from "../realtime/stream-seat.ts";
import { EmptyModule } from "../stores/runtime-module.ts";
import { AuthRequiredError } from "./responses.ts";
import { createRouteClient, type RouteClient } from "./route-client.ts";

/** Long enough for a connection that breaks off; without a network the user soon reads so. */
const retryPausesMs = [200, 800, 2000];

/**
 * The page's one door to the service's API. Every request carries the token and the language, and
 * tells whether the service can be reached. What a status means is left to the caller.
 */
export class ApiClient extends EmptyModule {
  readonly rpc: RouteClient = createRouteClient((path, init) =>
    this.send(path, init, (ours) => [init.headers, ours]),
  );
  private socketRequests: SocketRequests | undefined;

  constructor(
    private readonly runtime: AppRuntime,
    readonly baseUrl: string,
  ) {
    super();
  }

  /** The origin of the service's web sockets; empty when the base is no address. */
  get wsBaseUrl(): string {
    if (!URL.canParse(this.baseUrl)) return "";
    const { protocol, host } = new URL(this.baseUrl);
    return `${protocol === "https:" ? "wss:" : "ws:"}//${host}`;
  }

  get isOnThisMachine(): boolean {
    return isLoopbackHost(parseUrl(this.baseUrl)?.hostname ?? "");
  }

  /** Whether a network leads to the service, as far as the browser knows. One on this machine needs none. */
  get hasNetwork(): boolean {
    return globalThis.navigator?.onLine !== false || this.isOnThisMachine;
  }

  /** For streams, forms and bytes. Unlike in `rpc`, the caller's headers win. */
  fetch(path: string, init: RequestInit = {}): Promise<Response> {
    return this.send(path, init, (ours) => [ours, init.headers]);
  }

  /**
   * For a request that changes something. Without an answer nobody knows whether it did, so it is sent again; by its
   * key the service makes the change only once. Fails when no answer comes in the end, or its user has left.
   */
  async sendUntilAnswered(
    send: (options: { headers: Record<string, string> }) => Promise<Response>,
  ): Promise<Response> {
    const { session } = this.runtime;
    const userId = session.user?.id;
    const options = { headers: { "Idempotency-Key": crypto.randomUUID() } };
    for (const pause of retryPausesMs) {
      try {
        return await send(options);
      } catch (error) {
        if (!isNetworkError(error)) throw error;
        await new Promise((resolve) => setTimeout(resolve, pause));
        // It would go out in the name of whoever is there by now.
        if (session.user?.id !== userId) throw new AuthRequiredError();
      }
    }
    return send(options);
  }

  /** Waits for a token if none is held. A session that the service has ended is left. */
  async getHeadersForRequest(): Promise<Record<string, string>> {
    const { auth, session } = this.runtime;
    const userId = session.user?.id;
    const result = await auth.initTokenResult();
    // Neither the token nor the fate of one account's request concerns the next account.
    if (session.user?.id !== userId) throw new AuthRequiredError();
    if (result.ok || auth.getAuthToken()) return this.runtime.apiRequestHeaders();
    if (result.reason !== "unauthenticated") throw new TypeError("Failed to fetch");
    session.signOutInvalidSession().catch((error) => {
      console.error("[api] leave ended session failed:", error);
    });
    throw new AuthRequiredError();
  }

  /** Of the headers that `layers` answers, the later ones win. */
  private async send(
    path: string,
    init: RequestInit,
    layers: (ours: HeadersInit) => (HeadersInit | undefined)[],
  ): Promise<Response> {
    const { auth, server } = this.runtime;
    try {
      const headers = new Headers();
      for (const layer of layers(await this.getHeadersForRequest())) {
        for (const [name, value] of new Headers(layer)) headers.set(name, value);
      }
      const response = await this.carry(path, { ...init, headers });
      server.onNetworkRecovery();
      if (response.status === 401) {
        auth.replaceToken(headers.get("Authorization")?.replace("Bearer ", "") ?? "");
      }
      return response;
    } catch (error) {
      if (isNetworkError(error)) server.onNetworkError();
      throw error;
    }
  }

  /** A reply streams for minutes. The first one takes a connection, all others the web socket. */
  private async carry(path: string, init: RequestInit & { headers: Headers }): Promise<Response> {
    const { signal, headers } = init;
    const { mux } = this.runtime;
    const isStream = headers.get("Accept") === "text/event-stream";
    if (!isStream || !signal || (await takeReplySeat(signal, mux.isReady))) {
      const response = await this.runtime.fetch(this.baseUrl + path, init);
      if (isServiceAway(response)) throw new TypeError("Failed to fetch");
      return response;
    }
    // Here none but the service answers, and the answer has no headers.
    this.socketRequests ??= new SocketRequests(mux);
    return this.socketRequests.fetch(path, init);
  }
}

/** While the service restarts, a proxy before it answers with a page of its own. All that the service refuses is JSON. */
function isServiceAway({ status, headers }: Response): boolean {
  return (status === 502 || status === 503) && !headers.get("Content-Type")?.includes("json");
}
