import { observable, runInAction } from "mobx";
import { editorColor } from "./editor-colors.ts";

export interface CodeRun {
  text: string;
  /** The kind of token, as a class of `codeTokenStyle`. */
  cls?: string;
}

type Tokenizer = (code: string) => CodeRun[];

/** Belongs into the style of the element that holds the runs. */
export const codeTokenStyle = `
  color: ${editorColor("foreground")};
  .kw { color: ${editorColor("keyword")}; }
  .ctrl { color: ${editorColor("control")}; }
  .str { color: ${editorColor("string")}; }
  .rx { color: ${editorColor("regexp")}; }
  .num { color: ${editorColor("number")}; }
  .cmt { color: ${editorColor("comment")}; font-style: italic; }
  .fn { color: ${editorColor("function")}; }
  .var { color: ${editorColor("variable")}; }
  .prop { color: ${editorColor("property")}; }
  .typ { color: ${editorColor("type")}; }
  .op { color: ${editorColor("operator")}; }
  .tag { color: ${editorColor("tag")}; }
  .attr { color: ${editorColor("attribute")}; }
`;

const loadScriptParser = async (dialect: string) =>
  (await import("@lezer/javascript")).parser.configure({ dialect });
const loadStyleParser = async () => (await import("@lezer/css")).parser;

async function loadPageParser() {
  const [html, script, style] = await Promise.all([
    import("@lezer/html"),
    loadScriptParser(""),
    loadStyleParser(),
  ]);
  const wrap = html.configureNesting([
    { tag: "script", parser: script },
    { tag: "style", parser: style },
  ]);
  return html.parser.configure({ wrap });
}

/** The editor's parsers without the editor, which is several times their size. */
const parserLoaders = new Map(
  Object.entries({
    javascript: () => loadScriptParser("jsx"),
    typescript: () => loadScriptParser("jsx ts"),
    html: loadPageParser,
    css: loadStyleParser,
    json: async () => (await import("@lezer/json")).parser,
    markdown: async () => (await import("@lezer/markdown")).parser,
  }),
);

const tokenizers = observable.map<string, Tokenizer>({}, { deep: false });
const loading = new Set<string>();

/**
 * Code as coloured runs. The first use of a language fetches its parser and answers plain text; an
 * `observer` that asked is drawn again when the parser is there.
 */
export function highlightCode(code: string, language: string | undefined): CodeRun[] {
  if (!language || !parserLoaders.has(language)) return [{ text: code }];
  const tokenize = tokenizers.get(language);
  if (tokenize) return tokenize(code);
  void loadTokenizer(language);
  return [{ text: code }];
}

export function splitRunsIntoLines(runs: readonly CodeRun[]): CodeRun[][] {
  const lines: CodeRun[][] = [[]];
  for (const run of runs) {
    run.text.split("\n").forEach((text, index) => {
      if (index > 0) lines.push([]);
      if (text) lines.at(-1)?.push({ ...run, text });
    });
  }
  return lines;
}

async function loadTokenizer(language: string) {
  const loadParser = parserLoaders.get(language);
  if (!loadParser || loading.has(language)) return;
  loading.add(language);
  try {
    const [parser, { tokenize }] = await Promise.all([loadParser(), import("./code-tokens.ts")]);
    runInAction(() => tokenizers.set(language, (code) => tokenize(code, parser)));
  } catch {
    // Without a network the code stays plain, and the next use tries again.
  } finally {
    loading.delete(language);
  }
}
