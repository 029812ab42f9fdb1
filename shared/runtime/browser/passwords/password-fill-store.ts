import { reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { FillPreferences } from "./fill-preferences.ts";
import type { FormFilling } from "./form-filling.ts";
import type { SentEntry } from "./sent-entry.ts";

/** Signs in to web pages with what the vault has, and keeps new logins there. Its code comes with the first page. */
export class PasswordFillStore implements RuntimeModule {
  readonly preferences: FillPreferences;
  private readonly late: LatePart<FormFilling>;
  /** From then on it needs no page: an offer may wait for its answer. */
  private hasOpened = false;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.preferences = new FillPreferences(runtime);
    this.late = new LatePart(async () => {
      const { FormFilling } = await import("./form-filling.ts");
      return new FormFilling(runtime);
    });
  }

  init() {
    this.preferences.init();
    this.disposers.add(
      reaction(
        () => this.enabled && (this.hasOpened || this.hasPages),
        (isNeeded) => (isNeeded ? this.open() : this.late.close()),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.preferences.close();
    this.late.close();
  }

  get enabled(): boolean {
    return !this.preferences.kept.isOff;
  }

  toggleEnabled() {
    this.preferences.change({ isOff: this.enabled });
  }

  /** Null while no web page is open, and where nothing is to be filled in. */
  get filling(): FormFilling | null {
    return this.late.current;
  }

  /** What a tab from another window has not been answered yet. No storage knows it. */
  async takeOverOffers(browserTabId: string, entries: readonly SentEntry[]): Promise<void> {
    const filling = this.enabled && (await this.late.open().catch(() => null));
    if (filling) for (const entry of entries) await filling.prompts.offer(browserTabId, entry);
  }

  /** Has what was read from the vault forgotten when the window goes out of sight. */
  bindVisibilityLock(bind: (lock: () => void) => Disposer) {
    this.disposers.add(bind(() => this.filling?.lock()));
  }

  private get hasPages(): boolean {
    const pages = this.runtime.browser.viewTabs.values();
    return [...pages].some(({ isBlank, isLive }) => isLive && !isBlank);
  }

  private async open() {
    // The next page asks again for code that does not come.
    await this.late.open().catch(() => {});
    this.hasOpened ||= this.filling !== null;
    if (!this.enabled) this.late.close();
  }
}
