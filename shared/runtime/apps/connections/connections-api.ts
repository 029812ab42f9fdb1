/*
 * Turns steps in connecting an account into requests for one space: the methods pair a route with
 * its parameters and pass the pending response to a shared reader. An account begins with `start`
 * or `reconnect`, whose answer decides what follows: a form, nothing more, or a page outside.
 * `submit` sends a form's values and may itself lead to such a page. The space id is set at
 * construction and nothing else is kept, so another space needs another instance.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse, readJsonResponse } from "../../ground/api/responses.ts";

/** As whom an account acts. */
export interface AccountIdentity {
  externalSubjectKey?: string;
  externalScopeKey?: string;
  displayName: string;
  descriptor: string;
}

/** The user goes on at a page outside. */
export interface OutsidePage {
  type: "redirect";
  url: string;
  /** A date and time. */
  expiresAt?: string;
}

export type ConnectionStart = { type: "form" } | { type: "complete" } | OutsidePage;

/**
 * An answer with an identity carries no `type`. Declaring it as undefined lets callers narrow the
 * union with `answer.type !== "redirect"`.
 */
type SubmitAnswer = { type?: undefined; identity: AccountIdentity } | OutsidePage;

/** What the service does with the accounts of one space. */
export class ConnectionsApi {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly spaceId: string,
  ) {}

  start(connectorId: string, installationId: string): Promise<ConnectionStart> {
    const route = "/spaces/:spaceId/connections/installations/:connectorId/start";
    const param = { spaceId: this.spaceId, connectorId };
    return readJsonResponse(this.rpc.post(route, { param, json: { installationId } }));
  }

  reconnect(installationId: string): Promise<ConnectionStart> {
    const route = "/spaces/:spaceId/connections/installations/:installationId/reconnect";
    return readJsonResponse(this.rpc.post(route, this.about(installationId)));
  }

  submit(
    definitionId: string,
    installationId: string,
    values: Record<string, string>,
  ): Promise<SubmitAnswer> {
    const route = "/spaces/:spaceId/connections/installations/:installationId/submit";
    const json = { definitionId, values };
    return readJsonResponse(this.rpc.post(route, { ...this.about(installationId), json }));
  }

  async status(installationId: string): Promise<{ phase: string; identity?: AccountIdentity }> {
    const { spaceId } = this;
    // Has the service ask outside; it may know the account without.
    const reconciled = this.rpc.post("/spaces/:spaceId/connections/reconcile", {
      param: { spaceId },
    });
    // The status is read only after this has settled, and a failure is dropped so that the status
    // is still asked for.
    await reconciled.catch(() => {});
    const route = "/spaces/:spaceId/connections/installations/:installationId/status";
    return readJsonResponse(this.rpc.get(route, this.about(installationId)));
  }

  disconnect(installationId: string): Promise<void> {
    const route = "/spaces/:spaceId/connections/installations/:installationId";
    return expectOkResponse(this.rpc.delete(route, this.about(installationId)));
  }

  private get rpc() {
    return this.runtime.api.rpc;
  }

  /**
   * `submit` spreads this and adds its `json` beside `param`.
   */
  private about(installationId: string) {
    return { param: { spaceId: this.spaceId, installationId } };
  }
}
