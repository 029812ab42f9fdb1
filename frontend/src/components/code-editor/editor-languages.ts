/** The extensions of each language's files, in lower case and without the dot. */
export const editorLanguageExtensions = {
  javascript: ["js", "jsx", "mjs", "cjs"],
  typescript: ["ts", "tsx", "mts", "cts"],
  html: ["html", "htm"],
  css: ["css"],
  json: ["json"],
  markdown: ["md", "mdx"],
  python: ["py", "pyw", "pyi"],
  yaml: ["yaml", "yml"],
  sql: ["sql"],
  rust: ["rs"],
  go: ["go"],
  cpp: ["c", "cc", "cpp", "cxx", "h", "hh", "hpp", "hxx"],
  java: ["java"],
  php: ["php"],
  xml: ["xml", "svg", "xsl", "xsd", "wsdl"],
  sass: ["scss", "sass"],
  less: ["less"],
  shell: ["sh", "bash", "zsh", "fish", "ksh"],
  swift: ["swift"],
  kotlin: ["kt", "kts"],
  csharp: ["cs", "csx"],
  "objective-c": ["m"],
  "objective-cpp": ["mm"],
  scala: ["scala", "sc"],
  dart: ["dart"],
  ruby: ["rb", "rake"],
  lua: ["lua"],
  perl: ["pl", "pm"],
  r: ["r"],
  clojure: ["clj", "cljs", "cljc", "edn"],
  haskell: ["hs", "lhs"],
  powershell: ["ps1", "psm1", "psd1"],
  dockerfile: ["dockerfile"],
  toml: ["toml"],
  cmake: ["cmake"],
  properties: ["properties", "env", "ini", "conf"],
} satisfies Record<string, string[]>;

export type EditorLanguage = keyof typeof editorLanguageExtensions;

const languages = Object.keys(editorLanguageExtensions) as EditorLanguage[];

/** Takes a path as well. A name without a dot is its own extension, as "Dockerfile" is. */
export function languageForFileName(name: string): EditorLanguage | undefined {
  const extension =
    name
      .toLowerCase()
      .split(/[./\\]/)
      .at(-1) ?? "";
  return languages.find((language) => editorLanguageExtensions[language].includes(extension));
}
