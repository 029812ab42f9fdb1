/*
 * Asks the bridge what is known about the site in a tab and sends it the user's changes, with the
 * outcome in one observable view. Readings are numbered, so that of several under way only the
 * newest may write the view. A failed change ends in a toast, a failed reading in the state
 * "unknown".
 */
import { t } from "@lingui/core/macro";
import { observableRef } from "mobx";
import type { SiteInfoBridge } from "../../../types/browser-bridge.ts";
import type { SiteInfoRecord, SitePermission } from "../../../types/browser-engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";

export type SiteInfoView =
  { state: "asked" } | { state: "unknown" } | ({ state: "known" } & SiteInfoRecord);

export type SiteInfoAction =
  | { type: "clearSiteData" }
  | { type: "deleteDomainCookies"; domain: string }
  | { type: "setPermission"; permission: string; value: SitePermission };

/** What a tab's site keeps about the user and what it may do, as far as the panel about it goes. */
export class SiteInfo {
  @observableRef accessor view: SiteInfoView = { state: "asked" };
  private lastQuestion = 0;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly bridge: SiteInfoBridge,
    private readonly browserTabId: string,
  ) {}

  /** Whatever was known may be of another site. */
  readAnew(): Promise<void> {
    this.view = { state: "asked" };
    return this.read();
  }

  async run(action: SiteInfoAction): Promise<void> {
    const { bridge, browserTabId } = this;
    try {
      // Without the await a rejection would go to the caller and miss the catch below.
      if (action.type === "clearSiteData") return await bridge.clearSiteData(browserTabId);
      if (action.type === "deleteDomainCookies") {
        await bridge.deleteDomainCookies(browserTabId, action.domain);
      } else {
        await bridge.setPermission(browserTabId, action.permission, action.value);
      }
    } catch {
      this.runtime.toast.error(t`That could not be changed. Please try again.`);
    }
    // A failed change comes here too. The old view stays up meanwhile, since only readAnew sets it
    // back to "asked".
    await this.read();
  }

  private async read(): Promise<void> {
    const question = ++this.lastQuestion;
    const view = await this.bridge.getInfo(this.browserTabId).then(
      (record): SiteInfoView => ({ state: "known", ...record }),
      (): SiteInfoView => ({ state: "unknown" }),
    );
    // If reading 2 has begun by the time reading 1 is answered, 1 is not 2 and the answer is
    // dropped.
    if (question === this.lastQuestion) this.view = view;
  }
}
