import { action, observable } from "mobx";

/** Time for the pointer to cross the gap between a row's button and the card. */
const closeSettingsAfterMs = 160;

/** What the card beside the list of models shows. The list itself never reads it. */
export class SideCardState {
  /** The model that was pointed at last. */
  @observable accessor modelId: string | null = null;
  /** The options were opened by a key, so they take the keyboard. */
  @observable accessor hasKeyboard = false;
  /** The model whose options are open; an entry each, so that only its own row is drawn again. */
  private readonly openSettings = observable.set<string>();
  private closeTimer?: ReturnType<typeof setTimeout>;

  showsSettingsOf(modelId: string): boolean {
    return this.openSettings.has(modelId);
  }

  @action hover(modelId: string) {
    if (!this.showsSettingsOf(modelId)) this.closeSettings();
    this.modelId = modelId;
  }

  @action showSettings(modelId: string) {
    this.hover(modelId);
    this.keepSettings();
    this.openSettings.add(modelId);
  }

  @action enterSettings(modelId: string) {
    this.showSettings(modelId);
    this.hasKeyboard = true;
  }

  keepSettings() {
    clearTimeout(this.closeTimer);
  }

  closeSettingsSoon() {
    this.keepSettings();
    this.closeTimer = setTimeout(() => this.closeSettings(), closeSettingsAfterMs);
  }

  @action closeSettings() {
    this.keepSettings();
    this.openSettings.clear();
    this.hasKeyboard = false;
  }

  @action clear() {
    this.closeSettings();
    this.modelId = null;
  }
}
