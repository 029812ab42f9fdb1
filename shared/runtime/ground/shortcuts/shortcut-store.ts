import { action, computed, observable } from "mobx";
import type {} from "../../../types/shell-bridge.ts";
import type {
  ForwardedShortcut,
  HeldShortcutRelease,
  HeldShortcutTrigger,
} from "../../../types/shell-shortcuts.ts";
import { type Disposer, Disposers } from "../stores/disposers.ts";
import type { RuntimeModule } from "../stores/runtime-module.ts";
import { BorrowedKeyboard } from "./borrowed-keyboard.ts";
import { type HeldShortcutBinding, HeldShortcuts } from "./held-shortcuts.ts";
import { oncePerTurn } from "./once-per-turn.ts";
import {
  isComposingKey,
  normalizeForwardedInput,
  normalizeShortcutKey,
  shortcutKeyFromEvent,
} from "./shortcut-keys.ts";
import {
  type ShortcutHandler,
  type ShortcutScopeHandle,
  type ShortcutScopeOptions,
  ShortcutScopes,
} from "./shortcut-scopes.ts";
import {
  isReservedKey,
  isShellKey,
  isTabKey,
  isTextEditingKey,
  reservedKeys,
} from "./shortcut-tiers.ts";

export interface ShortcutOptions {
  /** Of the entries for one key, the highest is asked first; 0 unless given. */
  priority?: number;
  /** Shown in the list of shortcuts. */
  name?: string;
  /** Acts only while this is the active scope. */
  scope?: string;
  /** Acts also while a text field has the keyboard. */
  global?: boolean;
  /** Acts also while a layer is open. */
  passthrough?: boolean;
}

interface ShortcutEntry {
  key: string;
  handler: ShortcutHandler;
  options: ShortcutOptions;
}

interface ShortcutLayer {
  id: string;
  shortcuts: ReadonlyMap<string, ShortcutHandler>;
  pushedAt: number;
  isShown: () => boolean;
}

export interface ShortcutListItem {
  key: string;
  name: string;
  scope?: string;
}

interface ShortcutStoreOptions {
  /** Makes the pane that shows a browser tab the active one, before a key typed there is handled. */
  focusBrowserTab(browserTabId: string): void;
  /** Before it acts. */
  noteChord(): void;
}

/**
 * The one place where the page decides what a chord does. Handlers are asked in a fixed order until
 * one takes it: the top layer, the registered shortcuts, the scopes.
 */
export class ShortcutStore implements RuntimeModule {
  private static readonly guardIntervalMs = 15_000;
  private static readonly orphanedAfterMs = 60_000;

  @observable accessor activeScope: string | null = null;
  @observable accessor panelOpen = false;
  /** For handlers: the key is still down, and has been handled before. */
  isRepeat = false;
  private readonly shortcuts = observable.map<string, readonly ShortcutEntry[]>(undefined, {
    deep: false,
  });
  /** An open dialog or palette takes the keys from the page; only the topmost is asked. */
  private readonly layers = observable.array<ShortcutLayer>([], { deep: false });
  private readonly listed = observable.set<readonly ShortcutListItem[]>([], { deep: false });
  private readonly scopes = new ShortcutScopes(() => this.syncKeys());
  private readonly held = new HeldShortcuts((id) => this.options.focusBrowserTab(id));
  readonly borrowedKeyboard = new BorrowedKeyboard();
  private readonly attachedDocs = new Set<Document>();
  private readonly disposers = new Disposers();

  private isForViews = false;

  private readonly syncKeys = oncePerTurn(() => {
    if (this.isForViews) globalThis.window?.tovane?.syncShortcutKeys?.(this.registeredKeys);
  });

  constructor(private readonly options: ShortcutStoreOptions) {}

  init() {
    if (!globalThis.document) return;
    this.attachToDocument(document);
    const guard = setInterval(() => this.popOrphanedLayer(), ShortcutStore.guardIntervalMs);
    const bridge = window.tovane;
    this.disposers.add(
      () => clearInterval(guard),
      bridge?.onShortcutForward?.((input) => this.handleForwardedShortcut(input)) ?? null,
      bridge?.onHeldShortcut?.((event) => this.handleHeldShortcut(event)) ?? null,
    );
  }

  close() {
    for (const page of this.attachedDocs) this.detachFromDocument(page);
    this.disposers.dispose();
  }

  /**
   * To be called once the window's own keys are bound. Until then native views keep what the page before this one has
   * bound, and what is pressed there waits.
   */
  actForViews(): Disposer | undefined {
    this.isForViews = true;
    this.syncKeys();
    const { focus } = window.tovane ?? {};
    return focus?.onLent((key) => {
      this.borrowedKeyboard.expect();
      focus.borrow(key);
    });
  }

  attachToDocument(page: Document) {
    this.attachedDocs.add(page);
    for (const capture of [true, false]) page.addEventListener("keydown", this.onKeyDown, capture);
  }

  detachFromDocument(page: Document) {
    this.attachedDocs.delete(page);
    for (const capture of [true, false])
      page.removeEventListener("keydown", this.onKeyDown, capture);
  }

  /** Answers what removes the handler from this key. */
  @action register(written: string, handler: ShortcutHandler, options: ShortcutOptions = {}) {
    const key = normalizeShortcutKey(written);
    const entries = [...this.entriesOf(key), { key, handler, options }];
    this.setEntries(
      key,
      entries.sort((a, b) => (b.options.priority ?? 0) - (a.options.priority ?? 0)),
    );
    return () => this.keepEntries(key, (entry) => entry.handler !== handler);
  }

  /** Has keys that a view handles by itself in the list of shortcuts. Answers what takes them out again. */
  @action listKeys(scope: string | undefined, names: Readonly<Record<string, string>>): Disposer {
    const items = Object.entries(names).map(([written, name]) => {
      return { key: normalizeShortcutKey(written), name, scope };
    });
    this.listed.add(items);
    return action(() => void this.listed.delete(items));
  }

  unregister(key: string) {
    this.keepEntries(normalizeShortcutKey(key), () => false);
  }

  @action unregisterScope(scope: string) {
    for (const key of [...this.shortcuts.keys()]) {
      this.keepEntries(key, (entry) => entry.options.scope !== scope);
    }
  }

  /**
   * Opens a layer and answers what closes it. One that is already open keeps its keys. A layer that
   * stays open without being shown was forgotten, and is closed after a while.
   */
  @action pushLayer(
    id: string,
    handlers: Record<string, ShortcutHandler>,
    isShown: () => boolean = () => false,
  ): Disposer {
    if (!this.layers.some((layer) => layer.id === id)) {
      const shortcuts = new Map(
        Object.entries(handlers).map(([key, handler]) => [normalizeShortcutKey(key), handler]),
      );
      this.layers.push({ id, shortcuts, pushedAt: Date.now(), isShown });
    }
    return () => this.popLayer(id);
  }

  @action popLayer(id: string) {
    const index = this.layers.findIndex((layer) => layer.id === id);
    if (index >= 0) this.layers.splice(index, 1);
  }

  @action setActiveScope(scope: string | null) {
    this.activeScope = scope;
  }

  registerScope(options: ShortcutScopeOptions): ShortcutScopeHandle {
    return this.scopes.register(options);
  }

  disposeScope(id: string) {
    this.scopes.dispose(id);
  }

  registerHeldShortcut(binding: HeldShortcutBinding): Disposer {
    return this.held.register(binding);
  }

  @action openPanel() {
    this.panelOpen = true;
  }

  @action closePanel() {
    this.panelOpen = false;
  }

  @action togglePanel() {
    this.panelOpen = !this.panelOpen;
  }

  isReserved(key: string): boolean {
    return isReservedKey(normalizeShortcutKey(key));
  }

  get reservedKeys(): string[] {
    return [...reservedKeys];
  }

  get hasOverlay(): boolean {
    return this.layers.length > 0;
  }

  get layerStack() {
    return this.layers.map(({ id, shortcuts, pushedAt }) => ({
      id,
      keys: [...shortcuts.keys()],
      pushedAt,
    }));
  }

  get registeredKeys(): string[] {
    return [...new Set([...this.shortcuts.keys(), ...this.scopes.keys])];
  }

  get scopeBindings() {
    return this.scopes.bindings;
  }

  scopesClaimingKey(key: string) {
    return this.scopes
      .claiming(normalizeShortcutKey(key))
      .map(({ options: { id, tier, displayName } }) => ({ scopeId: id, tier, displayName }));
  }

  /** What the list of shortcuts shows. */
  @computed get allShortcuts(): ShortcutListItem[] {
    const items = new Map<string, ShortcutListItem>();
    for (const { key, options } of [...this.shortcuts.values()].flat()) {
      const { scope } = options;
      const name = options.name || scope;
      if (name) items.set(`${scope || "global"} ${key}`, { key, name, scope });
    }
    for (const item of [...this.listed].flat()) items.set(`${item.scope} ${item.key}`, item);
    return [...items.values()];
  }

  get debugState() {
    const age = (pushedAt: number) => Math.round((Date.now() - pushedAt) / 1000);
    return {
      hasOverlay: this.hasOverlay,
      layers: this.layerStack.map(({ id, keys, pushedAt }) => ({ id, keys, age: age(pushedAt) })),
      activeScope: this.activeScope,
      keys: Array.from(this.shortcuts, ([key, entries]) => ({
        key,
        count: entries.length,
        global: entries.some(({ options }) => options.global),
        passthrough: entries.some(({ options }) => options.passthrough),
      })).sort((a, b) => (a.key < b.key ? -1 : 1)),
    };
  }

  /** Asks the handlers of a chord in their order; answers whether one took it. */
  dispatchShortcut(
    key: string,
    isInput: boolean,
    onHandled?: () => void,
    isRepeat = false,
  ): boolean {
    this.isRepeat = isRepeat;
    if (this.shortcuts.has(key) && /^(meta|ctrl|alt)\+/.test(key)) this.options.noteChord();
    const layer = this.layers.at(-1);
    const isHandled =
      this.dispatchToLayer(layer, key) ||
      this.dispatchToEntries(key, isInput, layer !== undefined) ||
      this.dispatchToScopes(key, isInput, layer !== undefined);
    if (isHandled) onHandled?.();
    return isHandled;
  }

  private dispatchToLayer(layer: ShortcutLayer | undefined, key: string): boolean {
    const handler = layer?.shortcuts.get(key);
    if (!handler) return false;
    return takes(handler, (error) =>
      console.error("[shortcut] layer handler threw for key", key, error),
    );
  }

  private dispatchToEntries(key: string, isInput: boolean, isCovered: boolean): boolean {
    const kind = isCovered ? "passthrough handler" : "handler";
    return this.entriesOf(key).some(({ handler, options }) => {
      if (isCovered && !options.passthrough) return false;
      if (isInput && !options.global) return false;
      if (options.scope && options.scope !== this.activeScope) return false;
      return takes(handler, (error) =>
        console.error(`[shortcut] ${kind} threw for key`, key, error),
      );
    });
  }

  private dispatchToScopes(key: string, isInput: boolean, isCovered: boolean): boolean {
    return this.scopes.claiming(key).some(({ options, binding }) => {
      if (isCovered && !options.passthrough) return false;
      if (isInput && !options.global) return false;
      return takes(binding.handler, (err) =>
        console.error("[shortcut] scope handler threw", { scopeId: options.id, key, err }),
      );
    });
  }

  private readonly onKeyDown = (event: KeyboardEvent) => {
    // A field that the browser fills in reports a key-down without a key.
    if (event.defaultPrevented || !event.key || isComposingKey(event)) return;
    const isInput = isEditable(event.target);
    const key = shortcutKeyFromEvent(event);
    // An editor is asked first, and has prevented the default of a key that it knows.
    const isForEditor = isOwnKey(event.target, key);
    if (isForEditor === (event.eventPhase === Event.CAPTURING_PHASE)) return;
    if (isInput && isTextEditingKey(key)) return;
    const onHandled = () => {
      event.preventDefault();
      event.stopPropagation();
    };
    this.dispatchShortcut(key, isInput, onHandled, event.repeat);
  };

  private handleForwardedShortcut(input: ForwardedShortcut) {
    if (input.type === "keyUp") {
      window.dispatchEvent(new CustomEvent("tovane-shortcut-keyup", { detail: input }));
      return;
    }
    if (input.browserTabId) this.options.focusBrowserTab(input.browserTabId);
    const dispatch = () =>
      void this.dispatchShortcut(normalizeForwardedInput(input), input.isEditable === true);
    // Frames keep the keyboard in this page.
    if (input.sourceSurface === "shell-iframe") dispatch();
    else this.borrowedKeyboard.carryOut(dispatch);
  }

  private handleHeldShortcut(event: HeldShortcutTrigger | HeldShortcutRelease) {
    const isHeld = event.phase === "trigger";
    const isPressedHere = event.sourceSurface === "shell" && !this.borrowedKeyboard.isUndecided;
    if (isPressedHere) this.held.handle(event);
    else this.borrowedKeyboard.carryOut(() => this.held.handle(event), { isHeld });
  }

  @action private popOrphanedLayer() {
    const layer = this.layers.at(-1);
    if (!layer || layer.isShown()) return;
    const ageMs = Date.now() - layer.pushedAt;
    if (ageMs <= ShortcutStore.orphanedAfterMs) return;
    const seconds = Math.round(ageMs / 1000);
    console.error(`[shortcut] layer "${layer.id}" orphaned (${seconds}s) — auto-popping`);
    this.layers.pop();
  }

  private entriesOf(key: string): readonly ShortcutEntry[] {
    return this.shortcuts.get(key) ?? [];
  }

  private keepEntries(key: string, isKept: (entry: ShortcutEntry) => boolean) {
    this.setEntries(key, this.entriesOf(key).filter(isKept));
  }

  @action private setEntries(key: string, entries: readonly ShortcutEntry[]) {
    const wasRegistered = this.shortcuts.has(key);
    const isRegistered = entries.length > 0;
    if (isRegistered) this.shortcuts.set(key, entries);
    else this.shortcuts.delete(key);
    // The shell takes every chord that has a handler from its native views.
    if (wasRegistered !== isRegistered) this.syncKeys();
  }
}

/** Whether a handler takes the key; one that throws leaves it to the next. */
function takes(handler: ShortcutHandler, onError: (error: unknown) => void): boolean {
  try {
    return handler() !== false;
  } catch (error) {
    onError(error);
    return false;
  }
}

function isEditable(target: EventTarget | null): boolean {
  // The document of a frame has a class HTMLElement of its own.
  const { isContentEditable = false, tagName = "" } = (target ?? {}) as Partial<HTMLElement>;
  return isContentEditable || /^(INPUT|TEXTAREA)$/.test(tagName);
}

/** Whether an editor around the target is asked for the key before the program. */
function isOwnKey(target: EventTarget | null, key: string): boolean {
  const editor = (target as Partial<Element> | null)?.closest?.("[data-own-keys]");
  if (!editor) return false;
  if (editor.matches("[data-own-keys=shell]") && isShellKey(key)) return true;
  // The palette leads out of whatever has the keyboard.
  return !isTabKey(key) && key !== "ctrl+k";
}
