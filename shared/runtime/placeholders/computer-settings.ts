import { action, observable } from "mobx";
import { EmptyModule } from "../runtime-module.ts";

export class ComputerSettingsPlaceholder extends EmptyModule {
  readonly treeExpanded = observable.map<string, boolean>();
  readonly fileTracking = {
    isPromptOpen: false,
    isPromptBusy: false,
    showPromptCancel: true,
    promptTitle: "",
    promptDescription: "",
    promptPrimaryLabel: "",
    promptCancelLabel: "",
    promptSecondaryLabel: "",
    async confirmPrompt(): Promise<void> {},
    closePrompt() {},
    async openApprovalSettings(): Promise<void> {},
  };
  readonly actions = {
    async killTerminal(_id: string): Promise<void> {},
    async killDesktopSession(_sessionId: string): Promise<void> {},
    async killBrowserTab(_tabId: string): Promise<void> {},
  };

  isTreeExpanded(key: string, byDefault = true): boolean {
    return this.treeExpanded.get(key) ?? byDefault;
  }

  @action toggleTreeExpanded(key: string, byDefault = true) {
    this.treeExpanded.set(key, !this.isTreeExpanded(key, byDefault));
  }
}
