/*
 * Presents a layout without tabs, in the shape that other modules read. The pane fields and the
 * snapshot are constants that the setters, `restoreSnapshot` and `reset` leave untouched. Two
 * members do reach the runtime: links go to the system browser, and `appSurfaceOpen` follows the
 * settings and customize flags.
 */
import type { PaneSnapshot, TabConfig } from "../../types/windows.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import type { DescribedTabs } from "../thread/context/agent-context-capture.ts";
import type { SendingTab } from "../thread/send/sending-thread.ts";

interface TabReference {
  id: string;
  title?: string;
}

/** What a tab asks before it closes, while something still runs in it. */
export interface TabCloseConfirm {
  title: string;
  subtitle?: string;
  options: { id: string; label: string; kind: "cancel" | "default" | "destructive"; run(): void }[];
}

interface TabsStore {
  activeTabId: string | null;
  activeCloseConfirm: { tab: TabReference; confirm: TabCloseConfirm } | null;
  getThreadTab(threadId: string): SendingTab | null | undefined;
  metaWatches: {
    startThreadExistenceWatch(db: AppRuntime["db"]): void;
    stopThreadExistenceWatch(): void;
  };
}

export class PanesPlaceholder extends EmptyModule {
  readonly chat: { tab: TabReference | null; focused: boolean } = { tab: null, focused: false };
  /**
   * `setVisible` ignores its argument, so `visible` stays false.
   */
  readonly work = { visible: false, maximized: false, setVisible(_isVisible: boolean) {} };
  readonly activePane: {
    activeTab: TabReference | null;
    tabs: Pick<TabsStore, "activeCloseConfirm">;
  } = { activeTab: null, tabs: { activeCloseConfirm: null } };
  readonly activePaneId: string | null = null;
  readonly all: { id: string; tabs: DescribedTabs }[] = [];
  /**
   * With no stores, code that loops over them finds nothing to do.
   */
  readonly tabStores: TabsStore[] = [];
  readonly navigation = {
    // Drops the request: no tab appears and no error is raised.
    openResource(_request: { config: TabConfig }) {},
    // Arrow function, so `this` is the module and not `navigation`, and `runtime` is read at the
    // call, not while the fields are being set up.
    smartOpenUrl: async (url: string): Promise<void> => this.runtime.utils.openSystemBrowser(url),
  };
  readonly snapshot: PaneSnapshot = {
    activePaneId: "chat",
    chat: { threadId: null },
    work: { visible: false, activeTabId: null, tabIds: [], tabs: [] },
  };

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  get appSurfaceOpen(): boolean {
    return this.runtime.settings.isOpen || this.runtime.customize.isOpen;
  }

  setActivePane(_paneId: "chat" | "work") {}

  setPaneMaximized(_paneId: "chat" | "work", _isMaximized: boolean) {}

  /**
   * Resolves at once, so a caller that awaits the restore goes on with the empty layout.
   */
  async restoreSnapshot(_snapshot: PaneSnapshot): Promise<void> {}

  reset() {}

  focusBrowserTab(_browserTabId: string) {}
}
