import { i18n } from "./i18n.ts";
import { languageOf } from "./supported-locales.ts";

/** Some texts have a form that only English knows. */
export function speaksEnglish(): boolean {
  return i18n.locale.startsWith("en");
}

/**
 * The language in which dates, numbers and lists are written: that of the page, in the manner of the device's
 * region if the device speaks it too.
 */
export function regionalLocale(language: string, device: string): string {
  return languageOf(language) === languageOf(device) ? device : language;
}

/**
 * Keeps a format or collator of the page's language, since making one costs more than drawing the row that needs
 * it. `version` tells what else it depends on.
 */
export function byLanguage<Tool>(make: (locale: string) => Tool, version = () => 0): () => Tool {
  let kept: { language: string; version: number; tool: Tool } | undefined;
  return () => {
    const now = version();
    if (kept?.language !== i18n.locale || kept.version !== now) {
      const tool = make(regionalLocale(i18n.locale, deviceLocale()));
      kept = { language: i18n.locale, version: now, tool };
    }
    return kept.tool;
  };
}

/** What the platform draws itself, such as a date field, is in the device's language. */
export function speaksAsDevice(): boolean {
  return languageOf(i18n.locale) === languageOf(deviceLocale());
}

function deviceLocale(): string {
  return new Intl.DateTimeFormat().resolvedOptions().locale;
}
