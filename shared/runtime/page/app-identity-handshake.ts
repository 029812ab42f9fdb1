/*
 * Keeps a token with an end time for each app key and answers a frame's `tovane-loader-ready`
 * message with the token that belongs to its origin. Messages reach `answer` from the call of
 * `listen` until its disposer is called. A frame whose key is unknown or whose token has run out
 * gets no reply.
 */
import { isRecord } from "../../json.ts";
import { identityKeyOfAddress } from "../../url/app-identity-keys.ts";
import type { Disposer } from "../disposers.ts";

/** Tells the frame of an installed app who uses it, when the frame asks. Any frame can ask. */
export class AppIdentityHandshake {
  private readonly identities = new Map<string, { token: string; expiresAtMs: number }>();

  listen(): Disposer {
    const onMessage = (event: MessageEvent) => this.answer(event);
    window.addEventListener("message", onMessage);
    return () => window.removeEventListener("message", onMessage);
  }

  register(key: string, token: string, ttlMs: number) {
    // Registering a key again replaces its token and starts its time anew.
    this.identities.set(key, { token, expiresAtMs: Date.now() + ttlMs });
  }

  clear(key?: string) {
    if (key) this.identities.delete(key);
    else this.identities.clear();
  }

  answer({ data, origin, source }: Pick<MessageEvent, "data" | "origin" | "source">) {
    if (!isRecord(data) || data.type !== "tovane-loader-ready" || !source) return;
    const identity = this.identities.get(identityKeyOfAddress(origin) ?? "");
    if (!identity || identity.expiresAtMs <= Date.now()) return;
    const { token } = identity;
    // The browser delivers this only if the frame still has the origin for which the token was
    // looked up.
    source.postMessage({ type: "tovane-app-identity", token }, { targetOrigin: origin });
  }
}
