import { action, computed, observable } from "mobx";
import { SERVICE_APP_DOMAIN } from "../../../../build-settings/public-addresses.ts";
import { listOf } from "../../../../json.ts";
import { extractAppId, isLoopbackHost, parseUrl } from "../../../../url/own-addresses.ts";
import { isOwnWebHost } from "../../../../url/parse-mention-link.ts";
import { readJson } from "../../../ground/storage/read-json.ts";
import type { Thread } from "../thread.ts";

/**
 * Which pictures of other hosts a conversation shows. Their addresses are the agent's, and each host hears its own as
 * soon as the picture loads: an agent that has read a stranger's page could so send away what it knows.
 */
export class ForeignPictures {
  /** The hosts that the user has let in, by the ids of threads. */
  private readonly known = observable.map<string, readonly string[]>({}, { deep: false });

  constructor(private readonly thread: Pick<Thread, "runtime" | "threadId">) {}

  mayLoad(address: string): boolean {
    const url = parseUrl(address);
    if (!url || !/^https?:$/.test(url.protocol)) return true;
    return this.isOwn(url) || this.hosts.includes(url.host);
  }

  /** From now on the pictures of its host load by themselves here, after a reload too. */
  @action letIn(address: string) {
    const { host } = parseUrl(address) ?? {};
    if (!host || this.mayLoad(address)) return;
    const { runtime, threadId } = this.thread;
    const hosts = [...this.hosts, host];
    this.known.set(threadId, hosts);
    runtime.storage.set(storageKey(threadId), JSON.stringify(hosts));
  }

  @computed private get hosts(): readonly string[] {
    const { runtime, threadId } = this.thread;
    const stored = () => listOf(readJson(runtime.storage, storageKey(threadId)));
    return this.known.get(threadId) ?? stored().filter((host) => typeof host === "string");
  }

  /** It lies with the service, or with an app of the space. */
  private isOwn(url: URL): boolean {
    const { hostname, origin, port } = url;
    if (hostname.endsWith(`.${SERVICE_APP_DOMAIN}`) || extractAppId(url)) return this.isOfApp(url);
    const api = parseUrl(this.thread.runtime.api.baseUrl);
    if ([api?.origin, globalThis.location?.origin].includes(origin)) return true;
    // A service of this machine has names of its own below "localhost", at its port.
    const isLocal = [hostname, api?.hostname ?? ""].every(isLoopbackHost);
    return isLocal ? port === api?.port : isOwnWebHost(hostname);
  }

  /** Any other app is a stranger's, who may hear of its visitors. */
  private isOfApp(url: URL): boolean {
    const { drive, env } = this.thread.runtime;
    const name = url.hostname.replace(`.${SERVICE_APP_DOMAIN}`, "");
    return drive.data.activeRawRows.some(({ id, type, app_slug: slug }) => {
      const names = [`tovane-${id}`, `installed-${id}`, slug, `${env}--${slug}`];
      return type === "app" && (names.includes(name) || extractAppId(url) === id);
    });
  }
}

function storageKey(threadId: string): string {
  return `picture_hosts:${threadId}`;
}
