import { action, observable } from "mobx";
import { EmptyModule } from "../runtime-module.ts";

export class SettingsPlaceholder extends EmptyModule {
  @observable accessor isOpen = false;

  @action open() {
    this.isOpen = true;
  }

  @action override close() {
    this.isOpen = false;
  }
}
