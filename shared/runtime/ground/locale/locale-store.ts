import { msg } from "@lingui/core/macro";
import { action, computed, reaction } from "mobx";
import { docsUrl } from "../../../build-settings/public-addresses.ts";
import { activateWhenLoaded, resolveLocale } from "../../../locale/catalogs.ts";
import { i18n, translate } from "../../../locale/i18n.ts";
import {
  localeSearchTerms,
  localeStorageKey,
  PSEUDO_LOCALE,
  SUPPORTED_LOCALES,
  type SupportedLocale,
} from "../../../locale/supported-locales.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { missingCodeText } from "../page/fetch-code.ts";
import { Disposers } from "../stores/disposers.ts";
import type { RuntimeModule } from "../stores/runtime-module.ts";

/**
 * The language of the page. The choice is kept on this device, where the page reads it before its
 * first view, and in the user's settings, which win once they are loaded.
 */
export class LocaleStore implements RuntimeModule {
  /** What was asked for last, also while its catalogue can't come. */
  private wantedLocale: string | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const { baseStorage, userPreferences } = this.runtime;
    this.apply(baseStorage.get(this.storageKey) ?? this.runtime.detectDeviceLocale());
    this.disposers.add(
      reaction(
        () => userPreferences.row?.locale,
        // This page's own choice comes back in the row.
        (code) => code && resolveLocale(code) !== this.wantedLocale && this.apply(code),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  /** Changes together with the catalogue, so that no screen mixes two languages. */
  get currentLocale(): string {
    return i18n.locale;
  }

  @computed get options(): SupportedLocale[] {
    const isLocal = this.runtime.env === "local";
    return SUPPORTED_LOCALES.filter(({ code }) => isLocal || code !== PSEUDO_LOCALE);
  }

  @computed get currentLocaleLabel(): string {
    return this.currentOption?.nativeLabel ?? this.currentLocale;
  }

  @computed get currentLocaleEnglishLabel(): string {
    return this.currentOption?.label ?? this.currentLocale;
  }

  @computed get localizedDocsUrl(): string {
    return this.docsUrl();
  }

  get storageKey(): string {
    return localeStorageKey(this.runtime.env);
  }

  docsUrl(path = ""): string {
    return docsUrl(this.currentLocale, path);
  }

  /** Shows a language without keeping it; answers the locale that it comes to. */
  activate(code: string | null): string {
    const resolved = resolveLocale(code);
    void activateWhenLoaded(resolved, (error) => {
      console.error("[locale] loading the catalogue failed:", error);
      this.runtime.toast.error(missingCodeText("connection"));
    });
    return resolved;
  }

  /** The user's choice, which follows the user to every device. */
  @action setLocale(code: string) {
    this.runtime.userPreferences.setLocale(this.apply(code));
  }

  openPicker() {
    this.runtime.actions.openPicker({
      title: translate(msg`Change Language`),
      placeholder: translate(msg`Search languages...`),
      options: this.options.map(({ code, label, nativeLabel }) => ({
        id: code,
        label: nativeLabel,
        // Stays English, for those who cannot read the language that is on.
        sublabel: nativeLabel === label ? "Change language" : label,
        selected: code === this.currentLocale,
        iconName: "translate",
        keywords: localeSearchTerms(code),
      })),
      onSelect: (code) => this.setLocale(code),
    });
  }

  private get currentOption(): SupportedLocale | undefined {
    return this.options.find(({ code }) => code === this.currentLocale);
  }

  private apply(code: string | null): string {
    const resolved = this.activate(code);
    this.wantedLocale = resolved;
    this.runtime.baseStorage.set(this.storageKey, resolved);
    return resolved;
  }
}
