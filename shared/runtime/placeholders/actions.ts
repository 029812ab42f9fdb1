/*
 * Owns the app's shortcut store and takes requests for actions without carrying them out. The
 * store starts and stops with this module's `init` and `close`. Opening automations or a picker
 * ends in `sayNotThereYet`, while the toggle, the file search and the issue report do nothing.
 */
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { ShortcutStore } from "../shortcuts/shortcut-store.ts";
import { sayNotThereYet } from "./not-there-yet.ts";

export interface PalettePicker {
  title: string;
  placeholder: string;
  options: {
    id: string;
    label: string;
    sublabel?: string;
    selected?: boolean;
    iconName?: string;
    keywords?: readonly string[];
  }[];
  onSelect(id: string): void;
  onCancel?(): void;
}

export class ActionsPlaceholder extends EmptyModule {
  readonly shortcuts: ShortcutStore;

  constructor(private readonly runtime: AppRuntime) {
    super();
    this.shortcuts = new ShortcutStore({
      // Looks up `runtime.panes` only when the store calls this, so the panes need not exist while
      // this constructor runs.
      focusBrowserTab: (browserTabId) => runtime.panes.focusBrowserTab(browserTabId),
    });
  }

  override init() {
    this.shortcuts.init();
  }

  override close() {
    this.shortcuts.close();
  }

  toggle() {}

  openFileSearch() {}

  openReportIssue() {}

  openAutomations() {
    sayNotThereYet(this.runtime);
  }

  openPicker(_picker: PalettePicker) {
    sayNotThereYet(this.runtime);
  }
}
