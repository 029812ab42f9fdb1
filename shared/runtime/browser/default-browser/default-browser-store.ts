import { action, observable, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";

/** Whether the system opens web addresses with this program, and the prompt that offers to. */
export class DefaultBrowserStore implements RuntimeModule {
  private static readonly dismissalKey = "default_browser_prompt_dismissed";

  /** Null while the system has given no answer. */
  @observable accessor isDefault: boolean | null = null;
  @observable accessor promptDismissed = false;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  @action init() {
    if (!this.isAvailable) return;
    this.promptDismissed = this.runtime.storage.get(DefaultBrowserStore.dismissalKey) === "1";
    this.disposers.add(this.runtime.onBecameVisible(() => this.checkStatus()));
    void this.checkStatus();
  }

  close() {
    this.disposers.dispose();
  }

  get isAvailable(): boolean {
    return this.runtime.defaultBrowserAvailable;
  }

  get shouldPromptDefault(): boolean {
    return this.isAvailable && this.isDefault === false && !this.promptDismissed;
  }

  async checkStatus(): Promise<void> {
    if (!this.isAvailable) return;
    const isDefault = await this.runtime.defaultBrowserIsDefault().catch(() => null);
    runInAction(() => (this.isDefault = isDefault));
  }

  async requestDefault(): Promise<void> {
    if (!this.isAvailable) return;
    const isDefault = await this.runtime.defaultBrowserRequestDefault().catch(() => this.isDefault);
    runInAction(() => (this.isDefault = isDefault));
  }

  @action dismissPrompt() {
    this.promptDismissed = true;
    this.runtime.storage.set(DefaultBrowserStore.dismissalKey, "1");
  }

  /** Whoever signs in is asked again. */
  @action clearPromptDismissal() {
    this.promptDismissed = false;
    this.runtime.storage.remove(DefaultBrowserStore.dismissalKey);
  }
}
