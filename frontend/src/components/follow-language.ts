import { APP_ENV } from "#shared/build-settings/build-settings.ts";
import { activateWhenLoaded, bootstrapLocale } from "#shared/locale/catalogs.ts";
import { i18n } from "#shared/locale/i18n.ts";
import { localeStorageKey } from "#shared/locale/supported-locales.ts";
import { safeLocalStorage } from "#shared/runtime/ground/storage/page-storage.ts";

/** For a page without a client: it speaks the language that the client has stored, from its first picture on. */
export async function followLanguage() {
  const localeKey = localeStorageKey(APP_ENV);
  await bootstrapLocale(
    () => safeLocalStorage.get(localeKey),
    () => navigator.language,
  );
  const nameLanguage = () => {
    document.documentElement.lang = i18n.locale;
  };
  nameLanguage();
  i18n.on("change", nameLanguage);
  window.addEventListener("storage", ({ key, newValue }) => {
    if (key === localeKey) void activateWhenLoaded(newValue);
  });
}
