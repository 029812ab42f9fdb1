import { t } from "@lingui/core/macro";
import { action, observable, runInAction } from "mobx";
import { appIdentityKeys } from "../../../url/app-identity-keys.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { AppIdentityHandshake } from "./app-identity-handshake.ts";

interface Launch {
  token: string;
  expiresAtMs: number;
  /** Where the app is. */
  url: string | null;
}

/** The tokens by which the installed apps of the open space learn who uses them. */
export class LaunchIdentities {
  /** A request may take as long as this on its way to the app. */
  private static readonly refreshSkewMs = 45_000;

  /** By the id of the installed item. */
  private readonly launches = observable.map<string, Launch>({}, { deep: false });
  /** Tells whether the space or user has changed during a request. */
  private generation = 0;

  private readonly handshake = new AppIdentityHandshake();

  constructor(private readonly runtime: AppRuntime) {
    this.handshake.open();
  }

  close() {
    this.handshake.close();
  }

  urlOf(itemId: string): string | null {
    return this.launches.get(itemId)?.url ?? null;
  }

  /** Null when the user has gone elsewhere meanwhile. */
  async tokenFor(itemId: string, spaceId: string): Promise<string | null> {
    const known = this.launches.get(itemId);
    if (known && known.expiresAtMs - LaunchIdentities.refreshSkewMs > Date.now()) {
      return known.token;
    }
    const { generation, runtime } = this;
    const request = { param: { itemId }, json: { spaceId } };
    const answer = await readJsonResponse<{ token: string; expiresIn: number; url?: unknown }>(
      runtime.api.rpc.post("/apps/:itemId/launch-identity", request),
    );
    if (generation !== this.generation) return null;
    const { token, expiresIn } = answer;
    if (!token) throw new Error(t`Failed to authorize app`);
    const ttlMs = expiresIn * 1000;
    const url = (typeof answer.url === "string" && answer.url.trim()) || null;
    // First, as the app's page asks for it as soon as it opens.
    for (const key of appIdentityKeys(itemId, url)) {
      this.handshake.register(key, token, ttlMs);
      runtime.registerAppIdentityToken(key, token, ttlMs);
    }
    runInAction(() => this.launches.set(itemId, { token, expiresAtMs: Date.now() + ttlMs, url }));
    return token;
  }

  @action clear() {
    this.generation++;
    this.launches.clear();
    this.handshake.clear();
    this.runtime.clearAppIdentityToken();
  }
}
