import { SUPPORT_WIDGET_APP_ID } from "../../../build-settings/build-settings.ts";
import { textOf } from "../../../json.ts";
import { toError } from "../../../to-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readBody } from "../../ground/api/responses.ts";
import { getOverlayClient } from "../../ground/overlay/overlay-client.ts";
import { type MessengerIdentity, MessengerPanel } from "./messenger-panel.ts";

/** The outside messenger in which the support team answers one user. Each request for it opens a fresh panel. */
export class SupportMessenger {
  /** The token in an identity lives an hour. */
  private static readonly identityMs = 3_000_000;

  private identity: MessengerIdentity | null = null;
  private identifiedAt = 0;
  private panel: MessengerPanel | null = null;
  private isClosed = false;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly appId = SUPPORT_WIDGET_APP_ID.trim(),
  ) {}

  /** For good: its user has left. */
  close() {
    this.isClosed = true;
    this.panel?.close();
  }

  /**
   * Opens a conversation, or the list of them. Answers false when the messenger can't be shown; true also when
   * nobody waits for it any more.
   */
  async show(conversationId?: string): Promise<boolean> {
    const overlay = getOverlayClient();
    const isPossible = overlay && isUsableMessengerAppId(this.appId) && (await this.identify());
    if (this.isClosed || !isPossible || !this.identity) return this.isClosed;
    this.panel?.close();
    this.panel = new MessengerPanel(overlay, {
      appId: this.appId,
      ...this.identity,
      ...(conversationId
        ? { action: "showConversation", conversationId }
        : { action: "showMessages" }),
    });
    return this.panel.isShown;
  }

  takeKeyboard() {
    this.panel?.takeKeyboard();
  }

  /** Answers whether the messenger can learn who the user is. */
  private async identify(): Promise<boolean> {
    const { env, server, session, space, syncStatus, utils } = this.runtime;
    const { user } = session;
    if (!user || !server.reachable) return false;
    const isFresh = Date.now() < this.identifiedAt + SupportMessenger.identityMs;
    // Without a network the service may still be near. Else the request for a token says at once that it is not.
    const isConnected = utils.isOnline() && syncStatus.connected;
    if (this.identity && isFresh && isConnected) return true;
    const userJwt = await this.fetchToken();
    if (!userJwt) return false;
    const { id: userId, email = "" } = user;
    const { id: spaceId, name: spaceName } = space.currentSpace ?? {};
    this.identity = { userId, email, name: email, userJwt, spaceId, spaceName, env };
    this.identifiedAt = Date.now();
    return true;
  }

  private async fetchToken(): Promise<string | null> {
    try {
      const response = await this.runtime.api.rpc.get("/support/messenger-jwt");
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      const token = textOf((await readBody(response)).token);
      if (!token) throw new Error("empty token in response");
      return token;
    } catch (error) {
      const reason = toError(error).message;
      console.warn("[support] Intercom messenger JWT unavailable, skipping boot:", reason);
      return null;
    }
  }
}

const placeholderId = /^(undefined|null|placeholder|xxx|test|your[-_]?app[-_]?id)$/i;

/** A build without a messenger has no id, or one that holds its place. */
function isUsableMessengerAppId(appId: string): boolean {
  return /^[\w-]{5,}$/.test(appId) && !placeholderId.test(appId);
}
