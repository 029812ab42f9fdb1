import { isRecord } from "../../../json.ts";
import { identityKeyOfRequest } from "../../../url/app-identity-keys.ts";

/** Tells the frame of an installed app who uses it, when the frame asks. Any frame can ask. */
export class AppIdentityHandshake {
  private readonly identities = new Map<string, { token: string; expiresAtMs: number }>();

  /** Outside a page there are no frames. */
  open() {
    globalThis.window?.addEventListener("message", this.answer);
  }

  close() {
    globalThis.window?.removeEventListener("message", this.answer);
  }

  register(key: string, token: string, ttlMs: number) {
    this.identities.set(key, { token, expiresAtMs: Date.now() + ttlMs });
  }

  clear() {
    this.identities.clear();
  }

  readonly answer = ({
    data,
    origin,
    source,
  }: Pick<MessageEvent, "data" | "origin" | "source">) => {
    if (!isRecord(data) || data.type !== "tovane-loader-ready" || !source) return;
    const identity = this.identities.get(identityKeyOfRequest(origin) ?? "");
    if (!identity || identity.expiresAtMs <= Date.now()) return;
    const { token } = identity;
    source.postMessage({ type: "tovane-app-identity", token }, { targetOrigin: origin });
  };
}
