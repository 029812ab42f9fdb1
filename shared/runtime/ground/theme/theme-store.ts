/*
 * Decides between light and dark for the page and keeps the user's choice. `init` starts from the
 * stored mode, then listens to the system's scheme and to the loaded settings. Both `setMode` and
 * the settings go through `applyMode`, which changes the observable and the storage together,
 * while the scheme of the system is held apart and never stored. What the interface shows is
 * computed from these two fields.
 */
import { msg } from "@lingui/core/macro";
import { action, computed, observable, reaction } from "mobx";
import { type MessageDescriptor, translate } from "../../../locale/i18n.ts";
import {
  type EffectiveTheme,
  isThemeMode,
  type ThemeMode,
  themeStorageKey,
} from "../../../theme/theme-mode.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../stores/disposers.ts";
import type { RuntimeModule } from "../stores/runtime-module.ts";

export interface ThemeOption {
  id: ThemeMode;
  label: string;
  description: string;
  selected: boolean;
}

/**
 * The order here is the order of the options. The texts stay descriptors until `options` is read,
 * so loading the module fixes no language.
 */
const optionTexts: [ThemeMode, label: MessageDescriptor, description: MessageDescriptor][] = [
  ["system", msg`System`, msg`Follow this device`],
  ["light", msg`Light`, msg`Always use light mode`],
  ["dark", msg`Dark`, msg`Always use dark mode`],
];

/**
 * The interface theme of the page. The choice is kept on this device, where the document reads it
 * before the first frame, and in the user's settings, which win once they are loaded.
 */
export class ThemeStore implements RuntimeModule {
  @observable accessor mode: ThemeMode = "dark";
  @observable accessor systemMode: EffectiveTheme = "dark";
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const stored = this.runtime.baseStorage.get(this.storageKey);
    // A missing or unknown value leaves the default mode and the storage as they are.
    if (isThemeMode(stored)) this.applyMode(stored);

    this.setSystemMode(this.runtime.detectColorScheme());
    // The reaction fires at once because the settings may be loaded already; they then replace the
    // stored mode. Null is skipped, so the last mode stays when the settings go away.
    this.disposers.add(
      this.runtime.addColorSchemeListener((scheme) => this.setSystemMode(scheme)),
      reaction(
        () => this.syncedMode,
        (mode) => mode && this.applyMode(mode),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  @computed get effectiveMode(): EffectiveTheme {
    return this.mode === "system" ? this.systemMode : this.mode;
  }

  /**
   * Judged by what is seen: with "system" on a dark device the target is "light", and switching
   * leaves "system" behind.
   */
  @computed get switchTargetMode(): EffectiveTheme {
    return this.effectiveMode === "dark" ? "light" : "dark";
  }

  /** Whether the theme is the user's own, so that the page may be shown. */
  @computed get resolved(): boolean {
    const { session, userPreferences } = this.runtime;
    if (session.isLoading) return false;
    return session.user === null || userPreferences.loaded;
  }

  /**
   * `selected` compares the chosen mode, not the effective one: on a dark device "system" marks
   * System, not Dark.
   */
  @computed get options(): ThemeOption[] {
    return optionTexts.map(([id, label, description]) => ({
      id,
      label: translate(label),
      description: translate(description),
      selected: this.mode === id,
    }));
  }

  @computed get interfaceThemeSwitchSublabel(): string {
    return translate(
      this.switchTargetMode === "light" ? msg`Switch to light mode` : msg`Switch to dark mode`,
    );
  }

  get storageKey(): string {
    return themeStorageKey(this.runtime.env);
  }

  /** The user's choice, which follows the user to every device. */
  setMode(mode: ThemeMode) {
    // Applied here first, so the page changes without waiting for the settings to bring the mode
    // back.
    this.applyMode(mode);
    this.runtime.userPreferences.setThemeMode(mode);
  }

  switchMode() {
    this.setMode(this.switchTargetMode);
  }

  @action setSystemMode(scheme: EffectiveTheme) {
    this.systemMode = scheme;
  }

  /**
   * A mode from the settings is stored too, so the next start on this device begins with it.
   * Nothing is written to the settings here, which keeps the reaction from answering itself.
   */
  @action applyMode(mode: ThemeMode) {
    this.mode = mode;
    this.runtime.baseStorage.set(this.storageKey, mode);
  }

  private get syncedMode(): ThemeMode | null {
    const { loaded, row } = this.runtime.userPreferences;
    return loaded && isThemeMode(row?.theme_mode) ? row.theme_mode : null;
  }
}
