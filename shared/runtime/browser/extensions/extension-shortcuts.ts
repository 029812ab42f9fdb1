import { compareStructural, reaction } from "mobx";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { ShortcutScopeHandle } from "../../ground/shortcuts/shortcut-scopes.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type {
  BrowserExtensionsLayer,
  InstalledExtensionAction,
} from "./browser-extensions-layer.ts";

/** The keys of the extensions that run in the open space. The program's own come first. */
export class ExtensionShortcuts {
  private scopes: ShortcutScopeHandle[] = [];

  constructor(
    private readonly runtime: AppRuntime,
    private readonly browser: BrowserExtensionsLayer,
    private readonly bridge: Pick<BrowserBridge, "fireExtensionCommand">,
  ) {}

  start(): Disposer {
    const stopFollowing = reaction(
      () => this.browser.extensionActions.filter(({ commands }) => commands?.length),
      (actions) => this.bind(actions),
      { equals: compareStructural, fireImmediately: true },
    );
    return () => {
      stopFollowing();
      this.bind([]);
    };
  }

  private bind(actions: readonly InstalledExtensionAction[]) {
    for (const scope of this.scopes) scope.dispose();
    this.scopes = actions.map(({ commands = [], extensionId, title: displayName }) => {
      const id = `extension:${extensionId}`;
      const scope = this.runtime.shortcut.registerScope({
        id,
        tier: "extension",
        displayName,
        // A password manager's is pressed at a sign-in.
        global: true,
      });
      for (const { name, description, shortcut } of commands) {
        const press = () => this.fire(extensionId, name);
        if (shortcut) scope.bind(keyOf(shortcut), press, description || name);
      }
      return scope;
    });
  }

  /** There are no extensions beside an incognito page. */
  private fire(extensionId: string, command: string): boolean {
    const { activeTab } = this.runtime.panes.activePane;
    const page = activeTab?.type === "browser" ? activeTab : null;
    if (page?.incognito) return false;
    const browserTabId = page?.browserTabId ?? null;
    this.bridge.fireExtensionCommand({ extensionId, command, browserTabId });
    return true;
  }
}

/** Manifests name some keys in their own way, and mean Command by Ctrl on macOS. */
function keyOf(shortcut: string): string {
  return shortcut
    .replace(/\bCtrl\b/, "Mod")
    .replace("MacCtrl", "Ctrl")
    .replace(/\b(Up|Down|Left|Right)$/, "Arrow$1");
}
