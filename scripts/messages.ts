import lingui from "@lingui/cli/api";
import { type ExtractorType, makeConfig } from "@lingui/conf";
import linguiConfig from "../lingui.config.ts";
import { isMarked, isShown, mergeCatalog, oldTextOf } from "./catalogs/merge-catalog.ts";
import { catalogFaults } from "./catalogs/message-faults.ts";

// Brings the catalogues up to date with the texts of the code, and says what is left to translate in each language.

/** Most files have no texts, and parsing is what takes the time. */
const extractor: ExtractorType = {
  match: (file) => lingui.extractor.match(file),
  extract: (file, code, ...rest) =>
    code.includes("/macro") ? lingui.extractor.extract(file, code, ...rest) : undefined,
};

const config = makeConfig(
  { ...linguiConfig, rootDir: process.cwd(), extractors: [extractor] },
  { skipValidation: true },
);
const [files] = await lingui.getCatalogs(config);
const texts = await files?.collect();
// What could not be read has been named by then.
if (!files || !texts) process.exit(1);

const faults: string[] = [];
const reworded = new Map<string, string[]>();
for (const locale of linguiConfig.locales) {
  const catalog = mergeCatalog(texts, (await files.read(locale)) ?? {});
  await files.write(locale, catalog);
  faults.push(...catalogFaults(locale, catalog));
  const messages = Object.values(catalog);
  console.log(
    `${locale.padEnd(8)}${messages.filter((message) => !isShown(message)).length} missing`,
  );
  for (const message of messages.filter(isMarked)) {
    const change = `${JSON.stringify(oldTextOf(message))} is now ${JSON.stringify(message.message)}`;
    reworded.set(change, [...(reworded.get(change) ?? []), locale]);
  }
}
console.log(`of ${Object.keys(texts).length} texts`);
if (reworded.size) console.log("\nReworded. Look at the translation, and take its mark away:");
for (const [change, locales] of reworded) console.log(`${change} (${locales.join(", ")})`);
if (faults.length) console.log(`\nBroken:\n${faults.join("\n")}`);
