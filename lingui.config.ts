import { formatter } from "@lingui/format-po";

/** English is the text in the source; the catalogues hold what is translated. */
export default {
  locales: [
    "es",
    "fr",
    "de",
    "pt",
    "it",
    "nl",
    "pl",
    "ru",
    "uk",
    "tr",
    "hi",
    "ja",
    "ko",
    "zh-Hans",
    "zh-Hant",
    "id",
    "vi",
  ],
  sourceLocale: "en",
  catalogs: [{ path: "<rootDir>/locales/{locale}", include: ["frontend", "shared"] }],
  format: formatter({ lineNumbers: false, origins: false }),
};
