import { readdirSync, readFileSync } from "node:fs";
import { type CompiledMessage, compileMessage } from "@lingui/message-utils/compileMessage";
import type { BrowserContext, Page } from "playwright-core";
import { messageKey } from "#shared/locale/message-key.ts";
import linguiConfig from "../../lingui.config.ts";
import { isShown } from "../../scripts/catalogs/merge-catalog.ts";

/** Its catalogue gives way. The dates of this language have no Latin letters, so whatever has some is English. */
export const madeUpLocale = "ja";

const assets = "dist/pages/assets";

/** The texts in the code of the built pages, by their keys. */
function builtMessages(): Map<string, CompiledMessage> {
  const messages = new Map<string, CompiledMessage>();
  for (const file of readdirSync(assets).filter((name) => name.endsWith(".js"))) {
    const code = readFileSync(`${assets}/${file}`, "utf8");
    for (const match of code.matchAll(/(?:id:`(\w+)`,)?message:(?=\[)/g)) {
      const message = readArray(code, match.index + match[0].length);
      messages.set(match[1] ?? messageKey(message), message);
    }
  }
  return messages;
}

function readArray(code: string, start: number): CompiledMessage {
  for (let end = code.indexOf("]", start); end > 0; end = code.indexOf("]", end + 1)) {
    try {
      return new Function(`return ${code.slice(start, end + 1)}`)();
    } catch {
      // The bracket ends a part of the message.
    }
  }
  throw new Error(`No message: ${code.slice(start, start + 80)}`);
}

async function longestMessages(): Promise<Record<string, CompiledMessage>> {
  const longest = builtMessages();
  const { format, locales, sourceLocale } = linguiConfig;
  for (const locale of locales) {
    const filename = `locales/${locale}.po`;
    const source = readFileSync(filename, "utf8");
    const catalog = await format.parse(source, { locale, sourceLocale, filename });
    for (const entry of Object.values(catalog).filter(isShown)) {
      const key = messageKey(compileMessage(entry.message ?? ""), entry.context || "");
      const message = compileMessage(entry.translation);
      if (lengthOf(message) > lengthOf(longest.get(key))) longest.set(key, message);
    }
  }
  return Object.fromEntries([...longest].map(([key, message]) => [key, ["⟦", ...message, "⟧"]]));
}

const lengthOf = (message: CompiledMessage | undefined) => JSON.stringify(message)?.length ?? 0;

let body: Promise<string> | undefined;

/** Has pages in `madeUpLocale` show each text in its longest translation, in ⟦ ⟧. */
export async function makeUpLanguage(context: BrowserContext) {
  body ??= longestMessages().then(
    (messages) => `export const messages=${JSON.stringify(messages)}`,
  );
  const catalog = { contentType: "text/javascript", body: await body };
  await context.route(new RegExp(`/${madeUpLocale}-[\\w-]+\\.js$`), (route) =>
    route.fulfill(catalog),
  );
}

/** Texts and names of controls that stand in no brackets, apart from keys, code, and what somebody has written. */
export function textsWithoutBrackets(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const names = [
      "aria-label",
      "aria-description",
      "aria-valuetext",
      "title",
      "placeholder",
      "alt",
    ];
    const written =
      "script, style, noscript, kbd, code, pre, [contenteditable] *, [data-segment=text] *";
    const found = new Set<string>();
    let depth = 0;
    const note = (text: string) => {
      let outside = "";
      for (const letter of text) {
        if (letter === "⟦") depth++;
        if (depth === 0) outside += letter;
        if (letter === "⟧") depth--;
      }
      if (/\p{Script=Latin}{2}/u.test(outside)) found.add(outside.trim());
    };
    const walker = document.createTreeWalker(
      document.body,
      NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT,
    );
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      const element = node instanceof Element ? node : node.parentElement;
      if (
        !element?.checkVisibility({ opacityProperty: true, visibilityProperty: true }) ||
        element.closest(written)
      )
        continue;
      if (node instanceof Text) note(node.data);
      else {
        const outer = depth;
        for (const name of names) {
          depth = 0;
          note(element.getAttribute(name) ?? "");
        }
        depth = outer;
      }
    }
    return [...found];
  });
}
