/*
 * Remembers the places where pages open, by partition, and sends the shell the blocking settings
 * for each. The first `guard` also starts the reactions that send them again when the user's
 * choices change and that keep the filter lists compiled. `close` stops all of this and forgets
 * the places.
 */
import { reaction } from "mobx";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { PagePlace } from "../pages/page-place.ts";
import type { AdblockPreferences } from "./adblock-preferences.ts";
import type { AllowedHosts } from "./allowed-hosts.ts";
import { FilterLists } from "./filter-lists.ts";

interface GuardedPlace extends PagePlace {
  incognito: boolean;
}

/** Tells the shell what the pages of this window may load. */
export class PageGuard {
  private readonly places = new Map<string, GuardedPlace>();
  private readonly lists: FilterLists;
  private readonly disposers = new Disposers();
  private cancelRefresh = () => {};

  constructor(
    private readonly runtime: AppRuntime,
    private readonly bridge: BrowserBridge,
    private readonly preferences: AdblockPreferences,
    private readonly allowed: AllowedHosts,
  ) {
    this.lists = new FilterLists(bridge, runtime.baseStorage);
  }

  close() {
    this.cancelRefresh();
    this.disposers.dispose();
    this.lists.close();
    this.places.clear();
  }

  /** So that the lists are there by when the user opens a first page. */
  refreshWhenIdle() {
    // Only the latest request counts, so quick changes of space leave a single one waiting.
    this.cancelRefresh();
    this.cancelRefresh = whenIdle(async () => {
      await this.preferences.whenRead();
      if (this.preferences.enabled) await this.lists.refresh();
    });
  }

  /** Before a page opens there. */
  async guard(place: PagePlace, incognito: boolean): Promise<void> {
    await this.preferences.whenRead();
    // The empty map marks the first call, so this must come before `set`. No `await` lies between
    // the two, so calls that waited together still start the reactions only once.
    if (this.places.size === 0) this.followChoices();
    const guarded = { ...place, incognito };
    this.places.set(place.partition, guarded);
    this.tell(guarded);
  }

  private followChoices() {
    const { allowed, preferences, runtime } = this;
    this.disposers.add(
      reaction(
        () => [
          preferences.isRead,
          preferences.enabled,
          allowed.of(),
          allowed.of({ incognito: true }),
        ],
        ([isRead]) => {
          // While the preferences are not read, the shell keeps the settings it was last sent.
          if (!isRead) return;
          // Places of other spaces are not told now; they get the current choices when `guard` is
          // next called for them, or at a later change while their space is open.
          const shown = [...this.places.values()].filter(
            ({ spaceId }) => spaceId === runtime.space.currentSpaceId,
          );
          for (const place of shown) this.tell(place);
          if (preferences.enabled) void this.lists.refresh();
        },
      ),
      reaction(
        () => [...runtime.browser.viewTabs.values()].some(({ incognito }) => incognito),
        (hasSecrets) => !hasSecrets && allowed.forgetSecrets(),
      ),
    );
    // The reactions don't run at the start, so the lists are seen to here. `check` also notices
    // when the shell no longer has the rules that were stored as compiled.
    if (preferences.enabled) void this.lists.check();
  }

  private tell(place: GuardedPlace) {
    const { enabled } = this.preferences;
    // For an incognito place this includes the temporary changes, which other partitions never
    // get.
    const allowlist = [...this.allowed.of(place)];
    void this.bridge.adblockUpdateSettings({ partition: place.partition, enabled, allowlist });
  }
}
