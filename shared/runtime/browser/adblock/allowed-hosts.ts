import { action, observable } from "mobx";
import type { AdblockPreferences } from "./adblock-preferences.ts";

/** The hosts whose pages load everything. Incognito pages may turn that round for themselves. */
export class AllowedHosts {
  /** Until the last incognito page closes. */
  private readonly secretChanges = observable.set<string>();

  constructor(
    private readonly preferences: Pick<AdblockPreferences, "allowlist" | "setAllowlist">,
  ) {}

  of({ incognito = false } = {}): ReadonlySet<string> {
    const { allowlist } = this.preferences;
    return incognito ? changed(allowlist, this.secretChanges) : allowlist;
  }

  @action toggle(hostname: string, { incognito = false } = {}) {
    if (!incognito) {
      this.preferences.setAllowlist(changed(this.preferences.allowlist, [hostname]));
    } else if (!this.secretChanges.delete(hostname)) this.secretChanges.add(hostname);
  }

  @action forgetSecrets() {
    this.secretChanges.clear();
  }
}

/** The hosts without those that turn round, and with those of them that were not there. */
function changed(hosts: ReadonlySet<string>, turned: Iterable<string>): Set<string> {
  const result = new Set(hosts);
  for (const host of turned) if (!result.delete(host)) result.add(host);
  return result;
}
