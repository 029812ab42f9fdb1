import type { Disposer } from "../stores/disposers.ts";
import { normalizeShortcutKey } from "./shortcut-keys.ts";
import { isReservedKey, type ShortcutTier, tierPriority } from "./shortcut-tiers.ts";

/** Answers false to decline the key, so that the next in line is asked; all else takes it. */
export type ShortcutHandler = () => unknown;

export interface ShortcutScopeOptions {
  id: string;
  tier: ShortcutTier;
  displayName: string;
  /** Acts also while a text field has the keyboard. */
  global?: boolean;
  /** Acts also while a layer is open. */
  passthrough?: boolean;
}

export interface ShortcutScopeHandle {
  readonly id: string;
  /** False when the chord is reserved for the program itself. */
  bind(key: string, handler: ShortcutHandler, name?: string): boolean;
  unbind(key: string): void;
  clear(): void;
  dispose: Disposer;
}

interface Binding {
  normalizedKey: string;
  handler: ShortcutHandler;
  name?: string;
}

interface Scope {
  options: ShortcutScopeOptions;
  bindings: Map<string, Binding>;
}

/** Groups of bindings that compete for chords by tier, such as the commands of each extension. */
export class ShortcutScopes {
  private readonly scopes = new Map<string, Scope>();

  constructor(private readonly onKeysChanged: () => void) {}

  register(options: ShortcutScopeOptions): ShortcutScopeHandle {
    const { id } = options;
    const existing = this.scopes.get(id);
    if (existing) {
      existing.options = options;
    } else {
      this.scopes.set(id, { options, bindings: new Map() });
      this.onKeysChanged();
    }
    return {
      id,
      bind: (key, handler, name) =>
        this.bind(id, { normalizedKey: normalizeShortcutKey(key), handler, name }),
      unbind: (key) => {
        if (this.scopes.get(id)?.bindings.delete(normalizeShortcutKey(key))) this.onKeysChanged();
      },
      clear: () => this.clear(id),
      dispose: () => this.dispose(id),
    };
  }

  dispose(id: string) {
    if (this.scopes.delete(id)) this.onKeysChanged();
  }

  get keys(): string[] {
    return Array.from(this.scopes.values(), ({ bindings }) => [...bindings.keys()]).flat();
  }

  get bindings() {
    return Array.from(this.scopes.values(), ({ options, bindings }) =>
      Array.from(bindings.values(), ({ normalizedKey, name }) => ({
        scopeId: options.id,
        tier: options.tier,
        displayName: options.displayName,
        key: normalizedKey,
        name,
      })),
    ).flat();
  }

  /** The scopes that bind a chord, in the order in which they are asked. */
  claiming(key: string) {
    return Array.from(this.scopes.values(), ({ options, bindings }) => ({
      options,
      binding: bindings.get(key),
    }))
      .filter(
        (claim): claim is { options: ShortcutScopeOptions; binding: Binding } => !!claim.binding,
      )
      .sort((a, b) => tierPriority(b.options.tier) - tierPriority(a.options.tier));
  }

  private bind(id: string, binding: Binding): boolean {
    const scope = this.scopes.get(id);
    if (!scope) return false;
    if (scope.options.tier !== "reserved" && isReservedKey(binding.normalizedKey)) return false;
    scope.bindings.set(binding.normalizedKey, binding);
    this.onKeysChanged();
    return true;
  }

  private clear(id: string) {
    const bindings = this.scopes.get(id)?.bindings;
    if (!bindings?.size) return;
    bindings.clear();
    this.onKeysChanged();
  }
}
