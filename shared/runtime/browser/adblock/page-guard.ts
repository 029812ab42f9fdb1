import { reaction } from "mobx";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { PagePlace } from "../pages/page-place.ts";
import { AdblockStore } from "./adblock-store.ts";
import { FilterLists } from "./filter-lists.ts";

interface GuardedPlace extends PagePlace {
  isSecret: boolean;
}

/** Tells the shell what the pages of this window may load. */
export class DesktopAdblockStore extends AdblockStore {
  private readonly places = new Map<string, GuardedPlace>();
  private readonly lists: FilterLists;
  private readonly disposers = new Disposers();
  private cancelRefresh = () => {};

  constructor(
    runtime: AppRuntime,
    private readonly bridge: BrowserBridge,
  ) {
    super(runtime);
    this.lists = new FilterLists(bridge, runtime.baseStorage);
  }

  override init() {
    const { session, space } = this.runtime;
    this.disposers.add(
      this.bridge.onAdblockBlocked((refusal) => this.noteBlocked(refusal)),
      reaction(
        () => [session.activeSession, space.currentSpaceId],
        ([, spaceId]) => {
          this.activity.reopen();
          if (spaceId) this.refreshWhenIdle();
        },
        { fireImmediately: true },
      ),
      () => this.cancelRefresh(),
    );
  }

  override close() {
    this.disposers.dispose();
    this.lists.close();
    super.close();
    this.places.clear();
  }

  /** Before a page opens there. */
  async guard(place: PagePlace, isSecret: boolean): Promise<void> {
    await this.preferences.whenRead();
    if (this.places.size === 0) this.followChoices();
    const guarded = { ...place, isSecret };
    this.places.set(place.partition, guarded);
    this.tell(guarded);
  }

  private followChoices() {
    const { space, browser } = this.runtime;
    this.disposers.add(
      reaction(
        () => [this.preferences.isRead, this.enabled, ...[false, true].map(this.allowedHosts)],
        ([isRead]) => {
          if (!isRead) return;
          const shown = [...this.places.values()].filter(
            ({ spaceId }) => spaceId === space.currentSpaceId,
          );
          for (const place of shown) this.tell(place);
          if (this.enabled) void this.lists.refresh();
        },
      ),
      reaction(
        () => [...browser.viewTabs.values()].some(({ incognito }) => incognito),
        (hasSecrets) => !hasSecrets && this.forgetSecrets(),
      ),
    );
    if (this.enabled) void this.lists.check();
  }

  private tell({ partition, isSecret }: GuardedPlace) {
    const allowlist = [...this.allowedHosts(isSecret)];
    void this.bridge.adblockUpdateSettings({ partition, enabled: this.enabled, allowlist });
  }

  /** So that the lists are there by when the user opens a first page. */
  private refreshWhenIdle() {
    this.cancelRefresh();
    this.cancelRefresh = whenIdle(async () => {
      await this.preferences.whenRead();
      if (this.enabled) await this.lists.refresh();
    });
  }
}
