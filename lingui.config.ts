import { formatter } from "@lingui/format-po";
import { DEFAULT_LOCALE, SUPPORTED_LOCALES } from "./shared/locale/supported-locales.ts";

/** English is the text in the source; the catalogues hold what is translated. */
export default {
  locales: SUPPORTED_LOCALES.map(({ code }) => code).filter((code) => !code.startsWith("en")),
  sourceLocale: DEFAULT_LOCALE,
  runtimeConfigModule: { i18n: ["#shared/locale/i18n.ts", "i18n"] as const },
  catalogs: [
    {
      path: "<rootDir>/locales/{locale}",
      include: ["frontend", "shared"],
      // No user gets the developers' panels, so they stay English.
      exclude: ["**/*.test.*", "**/dev-tools/**"],
    },
  ],
  format: formatter({ lineNumbers: false }),
};
