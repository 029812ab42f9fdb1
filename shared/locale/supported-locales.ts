export interface SupportedLocale {
  code: string;
  /** The language's English name. */
  label: string;
  nativeLabel: string;
}

export const DEFAULT_LOCALE = "en";
export const PSEUDO_LOCALE = "en-XX";

/** Matching takes the first entry that fits. */
export const SUPPORTED_LOCALES: readonly SupportedLocale[] = [
  { code: "en", label: "English", nativeLabel: "English" },
  { code: "es", label: "Spanish", nativeLabel: "Español" },
  { code: "fr", label: "French", nativeLabel: "Français" },
  { code: "de", label: "German", nativeLabel: "Deutsch" },
  { code: "pt", label: "Portuguese", nativeLabel: "Português" },
  { code: "it", label: "Italian", nativeLabel: "Italiano" },
  { code: "nl", label: "Dutch", nativeLabel: "Nederlands" },
  { code: "pl", label: "Polish", nativeLabel: "Polski" },
  { code: "ru", label: "Russian", nativeLabel: "Русский" },
  { code: "uk", label: "Ukrainian", nativeLabel: "Українська" },
  { code: "tr", label: "Turkish", nativeLabel: "Türkçe" },
  { code: "hi", label: "Hindi", nativeLabel: "हिन्दी" },
  { code: "ja", label: "Japanese", nativeLabel: "日本語" },
  { code: "ko", label: "Korean", nativeLabel: "한국어" },
  { code: "zh-Hans", label: "Chinese (Simplified)", nativeLabel: "简体中文" },
  { code: "zh-Hant", label: "Chinese (Traditional)", nativeLabel: "繁體中文" },
  { code: "id", label: "Indonesian", nativeLabel: "Bahasa Indonesia" },
  { code: "vi", label: "Vietnamese", nativeLabel: "Tiếng Việt" },
  { code: PSEUDO_LOCALE, label: "Pseudo locale", nativeLabel: "Pseudo locale" },
];

const realLocales = SUPPORTED_LOCALES.filter(({ code }) => code !== PSEUDO_LOCALE);

export function localeStorageKey(env: string): string {
  return `tovane:${env}:locale`;
}

/** The supported locale nearest to a language tag; English when none is near. */
export function matchLocale(tag: string | null | undefined, includePseudo: boolean): string {
  const wanted = tag?.toLowerCase() ?? "";
  const candidates = includePseudo ? SUPPORTED_LOCALES : realLocales;
  const match =
    candidates.find(({ code }) => code.toLowerCase() === wanted) ??
    candidates.find(({ code }) => languageOf(code) === languageOf(wanted));
  return match?.code ?? DEFAULT_LOCALE;
}

/** With its script, since the two kinds of Chinese are languages of their own here. What is no tag has none. */
export function languageOf(tag: string): string | null {
  try {
    const { language, script } = new Intl.Locale(tag).maximize();
    return `${language}-${script}`;
  } catch {
    return null;
  }
}

const searchTerms = new Map<string, readonly string[]>();

/** The texts that find a locale in the language picker: its names in every offered language. */
export function localeSearchTerms(code: string): readonly string[] {
  let terms = searchTerms.get(code);
  if (!terms) {
    const locale = SUPPORTED_LOCALES.find((candidate) => candidate.code === code);
    const own = locale ? [locale.code, locale.label, locale.nativeLabel] : [];
    const foreign = realLocales.map((speaker) => languageName(code, speaker.code));
    terms = [...new Set([...own, ...foreign.filter((name) => name !== undefined)])];
    searchTerms.set(code, terms);
  }
  return terms;
}

function languageName(code: string, speaker: string): string | undefined {
  try {
    return new Intl.DisplayNames([speaker], { type: "language" }).of(code);
  } catch {
    return undefined;
  }
}
