/*
 * Parses the catalogue of each configured locale from disk and expects no fault in any of them.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import linguiConfig from "../../lingui.config.ts";
import { catalogFaults } from "./message-faults.ts";

test("No catalogue has a broken translation", async () => {
  const { format, locales, sourceLocale } = linguiConfig;
  const faults = await Promise.all(
    locales.map(async (locale) => {
      // Seen from the working directory, so the test has to run at the project's root.
      const filename = `locales/${locale}.po`;
      const source = readFileSync(filename, "utf8");
      return catalogFaults(locale, await format.parse(source, { locale, sourceLocale, filename }));
    }),
  );
  expect(faults.flat()).toEqual([]);
});
