import { reaction } from "mobx";
import { selectSecretsState } from "../../../sync/queries/vault.ts";
import type { AutofillFieldType, FillableSecret } from "../../../types/secret.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SecretsApi } from "../../control/vault/secrets-api.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { belongsTo, isSameHost, type Site, siteOf } from "./site-of.ts";

/** A secret that fits a page, and the host that it was kept for. */
export interface FittingSecret extends FillableSecret {
  host: string | null;
}

/** What the vault of the open space has for forms. The service tells no passwords, and learns of no page. */
export class FillableSecrets {
  private readonly api: SecretsApi;
  /** Of the open space, since its secrets have last changed. */
  private index: Promise<SecretIndex> | null = null;
  private readonly state: SpaceRows;
  private readonly stopFollowing: Disposer;

  constructor(runtime: AppRuntime) {
    this.api = new SecretsApi(runtime);
    this.state = new SpaceRows(runtime, selectSecretsState);
    this.stopFollowing = reaction(
      () => JSON.stringify([runtime.space.currentSpaceId, this.state.rows[0]]),
      () => this.forget(),
    );
  }

  close() {
    this.stopFollowing();
    this.state.close();
    this.forget();
  }

  /** Asks the service unless it has told already. */
  read(): Promise<SecretIndex> {
    if (this.index) return this.index;
    const index = this.api.listFillable().then((secrets) => new SecretIndex(secrets));
    this.index = index;
    index.catch(() => {
      if (this.index === index) this.index = null;
    });
    return index;
  }

  forget() {
    this.index = null;
  }
}

/** Finds the secrets for a page, however many others there are. */
export class SecretIndex {
  private readonly byDomain = new Map<string, { secret: FillableSecret; site: Site }[]>();
  private readonly forAnySite: FillableSecret[] = [];

  constructor(secrets: readonly FillableSecret[]) {
    for (const secret of secrets) {
      const sites = secret.urls.map(siteOf).filter((site) => site !== null);
      if (sites.length === 0) this.forAnySite.push(secret);
      for (const site of sites) {
        const others = this.byDomain.get(site.domain);
        if (others) others.push({ secret, site });
        else this.byDomain.set(site.domain, [{ secret, site }]);
      }
    }
  }

  /** The secrets of the same site, and of its own host first. */
  loginsFor(page: Site): FittingSecret[] {
    const fitting = new Map<string, FittingSecret>();
    for (const { secret, site } of this.byDomain.get(page.domain) ?? []) {
      const { host } = site;
      const isKnown = fitting.has(secret.id) && !isSameHost(host, page.host);
      if (!isKnown && belongsTo(site, page)) fitting.set(secret.id, { ...secret, host });
    }
    return [...fitting.values()].sort(
      (one, other) =>
        Number(isSameHost(other.host, page.host)) - Number(isSameHost(one.host, page.host)),
    );
  }

  /** Cards, addresses and the like, which no site has for itself. */
  othersFor(page: Site, type: AutofillFieldType): FittingSecret[] {
    if (!page.isSafe) return [];
    const others = this.forAnySite.map((secret) => ({ ...secret, host: null }));
    return [...this.loginsFor(page), ...others].filter(({ types }) => types.includes(type));
  }
}
