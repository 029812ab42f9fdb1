import { compareStructural, computed, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import { globalPaletteActions } from "./global-actions.ts";
import type { PaletteAction } from "./palette-records.ts";

/** All commands of a window that may have a key, which works whether or not the palette is open. */
export class PaletteCommands {
  constructor(private readonly runtime: AppRuntime) {}

  @computed get staticActions(): PaletteAction[] {
    return globalPaletteActions(this.runtime);
  }

  /** The actions of the scopes, and those that the active tab brings itself. */
  @computed get scopeActions(): PaletteAction[] {
    const { actions, panes } = this.runtime;
    const tab = panes.activePane.shownTab;
    const ofTab = (tab && "actions" in tab && tab.actions) || [];
    return [...actions.scopes.flatMap((scope) => scope.actions), ...ofTab];
  }

  /** A handler looks its command up when the key comes, so a list that is built anew changes no key. */
  bindKeys(): Disposer {
    const registrations = new Disposers();
    const stop = reaction(
      () =>
        this.actions.flatMap(({ id, label, shortcut, showInPalette = true }) =>
          shortcut ? { id, shortcut, name: showInPalette ? label : undefined } : [],
        ),
      (keys) => {
        registrations.dispose();
        for (const { id, shortcut, name } of keys) {
          // In a text field the arrows move the caret.
          const global = !/arrow(left|right|up|down)$/i.test(shortcut);
          const options = { name, global, passthrough: true };
          registrations.add(this.runtime.shortcut.register(shortcut, () => this.run(id), options));
        }
      },
      { equals: compareStructural, fireImmediately: true },
    );
    return () => {
      stop();
      registrations.dispose();
    };
  }

  private get actions(): PaletteAction[] {
    return [...this.staticActions, ...this.scopeActions];
  }

  private run(id: string): boolean {
    const { actions, panes } = this.runtime;
    if (panes.isCovered) return false;
    const command = this.actions.findLast((action) => action.id === id);
    if (!command || command.canExecute?.() === false) return false;
    // It would stay above what the command shows.
    if (actions.isOpen) actions.closePalette();
    command.onSelect();
    return true;
  }
}
