/*
 * Keeps the state of the palette and turns what the view reports into changes of it. `open`,
 * `openFileSearch` and `openPicker` all go through `show`, which ends the former opening, sets
 * mode and picker, and starts a search by way of `setQuery`. The commands and the list come by
 * separate imports and are null until then, so the code here has to cope without them. Events of
 * the view enter at `dispatch`, which hands a chosen row on to the list. `init` starts the loading
 * and the watching, and `close` ends both.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, when } from "mobx";
import type { PaletteEvent, PaletteViewModel } from "../../../types/palette.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { fetchCode, type MissingCodeError } from "../../ground/page/fetch-code.ts";
import { ShortcutStore } from "../../ground/shortcuts/shortcut-store.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { PaletteCommands } from "./palette-commands.ts";
import type { PaletteList } from "./palette-list.ts";
import type {
  PaletteAction,
  PalettePicker,
  PaletteResult,
  PaletteScope,
} from "./palette-records.ts";

export type PaletteMode = "commands" | "files";

/**
 * The command palette of a window: whether it is open, in which mode, and what is typed. The commands
 * with their keys come with the shell, and the list that it shows later.
 */
export class ActionsStore implements RuntimeModule {
  readonly shortcuts: ShortcutStore;
  @observable accessor isOpen = false;
  /** Tells the dialog of one opening from the next. */
  @observable accessor openNumber = 0;
  @observable accessor query = "";
  @observable accessor selectedIndex = 0;
  @observable accessor mode: PaletteMode = "commands";
  /**
   * Held by reference: replacing the picker is noticed, changing a field of it is not.
   */
  @observableRef accessor picker: PalettePicker | null = null;
  /** Commands that belong to what is shown, beside those of the active tab. */
  @observableRef accessor scopes: readonly PaletteScope[] = [];
  @observableRef accessor commands: PaletteCommands | null = null;
  @observableRef accessor list: PaletteList | null = null;

  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.shortcuts = new ShortcutStore({
      focusBrowserTab: (browserTabId) => runtime.panes.focusBrowserTab(browserTabId),
      // Whoever presses it goes on wherever it leads.
      noteChord: () => {
        runtime.panes.chat.waitsForPress = false;
      },
    });
  }

  init() {
    const { runtime } = this;
    this.shortcuts.init();
    // The commands load once, as soon as either condition holds. The reaction yields false while
    // the palette is closed and the scope key while it is open, so plain opening (false to key)
    // and closing (key to false) pass by; only a change from one key to another closes it.
    this.disposers.add(
      when(
        () => runtime.session.isLoggedIn || runtime.hasSignedOutShell,
        () => this.loadCommands(),
      ),
      // What it lists belongs to one user and one space.
      reaction(
        () => this.isOpen && runtime.panes.scopeKey,
        (scope, before) => scope !== false && before !== false && this.closePalette(),
      ),
    );
  }

  /**
   * Closing the palette first lets a waiting picker hear that it is cancelled. Disposing unbinds
   * the keys and also turns away commands that are still loading.
   */
  close() {
    this.closePalette();
    this.disposers.dispose();
    this.shortcuts.close();
  }

  /**
   * Spaces alone count as nothing typed.
   */
  get hasQuery(): boolean {
    return this.query.trim() !== "";
  }

  @computed get viewModel(): PaletteViewModel {
    const { list, picker } = this;
    return {
      query: this.query,
      results: list?.rows ?? [],
      selectedIndex: this.selectedIndex,
      isPicker: picker !== null,
      pickerTitle: picker?.title ?? null,
      placeholder: this.placeholder,
      contentSearchStatus: list?.contentSearchStatus ?? null,
      emptyMessage: list?.emptyMessage ?? null,
    };
  }

  open() {
    this.show("commands", null);
  }

  /** For its own buttons, which lie below it: whoever presses one has closed it, though that may not be known yet. */
  @action openAnew() {
    // `show` turns `isOpen` off and on within one action, which observers see as no change, so the
    // number has to tell them.
    this.openNumber++;
    this.open();
  }

  openFileSearch() {
    this.show("files", null);
  }

  openPicker(picker: PalettePicker) {
    this.show("commands", picker);
  }

  toggle() {
    if (this.isOpen) this.closePalette();
    else this.open();
  }

  /**
   * Can be called when nothing is open. The picker is taken out before its `onCancel` runs, so a
   * second close does not cancel it again, and a callback that opens another picker does not have
   * it wiped.
   */
  @action closePalette() {
    const { picker } = this;
    this.isOpen = false;
    this.picker = null;
    this.list?.reset();
    picker?.onCancel?.();
  }

  /** Closes with a choice, so the picker is not cancelled. */
  @action pick(optionId: string) {
    // The choice is told last, when the palette is closed, so the callback may open it anew.
    const { picker } = this;
    this.picker = null;
    this.closePalette();
    picker?.onSelect(optionId);
  }

  /**
   * Searches even if the text is the same as before; `show` counts on this when it sets an empty
   * query.
   */
  @action setQuery(text: string) {
    this.query = text;
    this.selectedIndex = 0;
    this.list?.search();
  }

  @action dispatch(event: PaletteEvent) {
    const results = this.list?.results ?? [];
    switch (event.type) {
      case "query":
        return this.setQuery(event.value);
      case "move-up":
        // The list may have shrunk below the selection. With 3 rows and index 7, up gives min(3,
        // 7) - 1 = 2, the last row, and down gives min(2, 8) = 2. With no rows both give 0.
        this.selectedIndex = Math.max(0, Math.min(results.length, this.selectedIndex) - 1);
        return;
      case "move-down":
        this.selectedIndex = Math.max(0, Math.min(results.length - 1, this.selectedIndex + 1));
        return;
      case "back":
        if (this.mode === "files") this.open();
        return;
      case "run":
        // Nothing else has its place before the search has ended, and another list may have opened since.
        if (this.hasQuery && event.query === this.query && isCommand(results[0]))
          this.list?.choose(0);
        return;
    }
    // Only events that name a row get this far. Rows can move between drawing and pressing, so the
    // id decides and not the index that was drawn; an id that has gone is ignored.
    const index = results.findIndex(({ id }) => id === event.id);
    if (index < 0) return;
    this.selectedIndex = index;
    // The other events that name a row only move the selection to it.
    if (event.type === "select") this.list?.choose(index);
  }

  /**
   * A scope pushed again under its id replaces the former one and moves to the end. The array is
   * made new, as only its reference is observed.
   */
  @action pushScope(id: string, actions: readonly PaletteAction[]) {
    this.popScope(id);
    this.scopes = [...this.scopes, { id, actions }];
  }

  @action popScope(id: string) {
    this.scopes = this.scopes.filter((scope) => scope.id !== id);
  }

  openAutomations(agentId?: string) {
    const { agents, session } = this.runtime;
    const title = t`Sign in to schedule work`;
    const subtitle = t`Create and manage recurring tasks after you sign in.`;
    // Without a signed-in user the request to sign in takes the place of the profile.
    if (!session.requireAuth({ title, subtitle })) return;
    const id = agentId ?? agents.spaceAssistant?.id;
    if (!id) throw new Error("Cannot show automations: the space assistant has not synced");
    agents.openProfile(id);
  }

  openSkills() {
    this.runtime.customize.open("skills");
  }

  openReportIssue() {
    this.runtime.support.openReport();
  }

  reportThread(threadId: string, title: string) {
    this.runtime.support.prefillThreadReport(threadId, title);
    this.openReportIssue();
  }

  /** Ahead of the first opening, or with it. */
  loadList() {
    // Calls made before the import arrives each ask for it; the check after the import keeps the
    // first list and drops later ones.
    if (this.list) return;
    fetchCode(() => import("./palette-list.ts")).then(
      action(({ PaletteList }) => {
        if (this.list) return;
        this.list = new PaletteList(this.runtime);
        // `show` asked for a search when there was no list yet, so it is made up for here.
        if (this.isOpen) this.list.search();
      }),
      (error: MissingCodeError) => {
        console.error("[palette] the list failed to load", error);
        if (this.isOpen) this.runtime.toast.error(error.message);
        // Closing also cancels a waiting picker. The list stays null, so the next opening tries to
        // load it again.
        this.closePalette();
      },
    );
  }

  private get placeholder(): string {
    if (this.picker) return this.picker.placeholder ?? t`Search...`;
    return this.mode === "files" ? t`Search in files` : t`Open a file, thread, or command...`;
  }

  /**
   * While signed out it leaves everything as it is. Otherwise the order matters: closing cancels
   * the picker of the former opening and must come before the new one is set, and mode and picker
   * must stand before `setQuery` starts the search.
   */
  @action private show(mode: PaletteMode, picker: PalettePicker | null) {
    if (!this.runtime.session.isLoggedIn) return;
    this.closePalette();
    this.isOpen = true;
    this.mode = mode;
    this.picker = picker;
    this.setQuery("");
    this.loadList();
  }

  private loadCommands() {
    // An import cannot be called off, so `close` flips this through the disposers, and commands
    // that arrive later bind no keys.
    let isWanted = true;
    this.disposers.add(() => {
      isWanted = false;
    });
    import("./palette-commands.ts").then(
      action(({ PaletteCommands }) => {
        if (!isWanted) return;
        this.commands = new PaletteCommands(this.runtime);
        this.disposers.add(this.commands.bindKeys());
      }),
      (error) => console.error("[palette] the commands failed to load", error),
    );
  }
}

/**
 * False for an empty list too, where the first row is undefined.
 */
function isCommand(result: PaletteResult | undefined): boolean {
  return result?.type === "context" || result?.type === "action";
}
