/*
 * Gives an editor the parser for a language, and fetches its module only when an editor first
 * needs it. Until then the caller holds a compartment with a small plugin inside; the plugin loads
 * the parser and has the compartment replace it with the result. Parsers that have arrived are
 * kept for all later editors, which get them at once.
 */
import { StreamLanguage, type StreamParser } from "@codemirror/language";
import { Compartment, type Extension } from "@codemirror/state";
import { ViewPlugin } from "@codemirror/view";
import type { EditorLanguage } from "./editor-languages.ts";

/**
 * Makes a language of a mode that reads its text as a stream, line by line, so that it fits where
 * the other parsers do.
 */
const stream = (mode: StreamParser<unknown>) => StreamLanguage.define(mode);
/**
 * Several languages share this module. The runtime keeps it, so the second of them needs no new
 * fetch.
 */
const cFamily = () => import("@codemirror/legacy-modes/mode/clike");
const scripts = () => import("@codemirror/lang-javascript");

/**
 * The `Record` type makes the compiler ask for a loader for each `EditorLanguage`.
 */
const loaders: Record<EditorLanguage, () => Promise<Extension>> = {
  javascript: async () => (await scripts()).javascript({ jsx: true }),
  typescript: async () => (await scripts()).javascript({ jsx: true, typescript: true }),
  html: async () => (await import("@codemirror/lang-html")).html(),
  css: async () => (await import("@codemirror/lang-css")).css(),
  json: async () => (await import("@codemirror/lang-json")).json(),
  markdown: async () => (await import("@codemirror/lang-markdown")).markdown(),
  python: async () => (await import("@codemirror/lang-python")).python(),
  yaml: async () => (await import("@codemirror/lang-yaml")).yaml(),
  sql: async () => (await import("@codemirror/lang-sql")).sql(),
  rust: async () => (await import("@codemirror/lang-rust")).rust(),
  go: async () => (await import("@codemirror/lang-go")).go(),
  cpp: async () => (await import("@codemirror/lang-cpp")).cpp(),
  java: async () => (await import("@codemirror/lang-java")).java(),
  php: async () => (await import("@codemirror/lang-php")).php(),
  xml: async () => (await import("@codemirror/lang-xml")).xml(),
  sass: async () => (await import("@codemirror/lang-sass")).sass(),
  less: async () => (await import("@codemirror/lang-less")).less(),
  kotlin: async () => stream((await cFamily()).kotlin),
  csharp: async () => stream((await cFamily()).csharp),
  "objective-c": async () => stream((await cFamily()).objectiveC),
  "objective-cpp": async () => stream((await cFamily()).objectiveCpp),
  scala: async () => stream((await cFamily()).scala),
  dart: async () => stream((await cFamily()).dart),
  shell: async () => stream((await import("@codemirror/legacy-modes/mode/shell")).shell),
  swift: async () => stream((await import("@codemirror/legacy-modes/mode/swift")).swift),
  ruby: async () => stream((await import("@codemirror/legacy-modes/mode/ruby")).ruby),
  lua: async () => stream((await import("@codemirror/legacy-modes/mode/lua")).lua),
  perl: async () => stream((await import("@codemirror/legacy-modes/mode/perl")).perl),
  r: async () => stream((await import("@codemirror/legacy-modes/mode/r")).r),
  clojure: async () => stream((await import("@codemirror/legacy-modes/mode/clojure")).clojure),
  haskell: async () => stream((await import("@codemirror/legacy-modes/mode/haskell")).haskell),
  powershell: async () =>
    stream((await import("@codemirror/legacy-modes/mode/powershell")).powerShell),
  dockerfile: async () =>
    stream((await import("@codemirror/legacy-modes/mode/dockerfile")).dockerFile),
  toml: async () => stream((await import("@codemirror/legacy-modes/mode/toml")).toml),
  cmake: async () => stream((await import("@codemirror/legacy-modes/mode/cmake")).cmake),
  properties: async () =>
    stream((await import("@codemirror/legacy-modes/mode/properties")).properties),
};

/**
 * Filled only when a load succeeds, so after a failure the next editor tries again.
 */
const loaded = new Map<string, Extension>();

/**
 * The parser of a language. Its first use fetches it, and the text is plain until then; so it stays
 * without a network, and in a language that is not known.
 */
export function editorLanguageSupport(language: string | undefined): Extension {
  // `hasOwn` keeps out names such as "constructor", which the object inherits. An empty array is a
  // valid extension that adds nothing.
  if (!language || !Object.hasOwn(loaders, language)) return [];
  const support = loaded.get(language);
  if (support) return support;

  // Each call has its own compartment, so the reconfiguration reaches only the editor that was
  // given it.
  const slot = new Compartment();
  const loader = ViewPlugin.define((view) => {
    let isWanted = true;
    // The answer comes in a later microtask, never while the view is being built or updated, when
    // a dispatch would throw. A failed load is swallowed and the text stays plain.
    loaders[language as EditorLanguage]().then(
      (support) => {
        // Kept even if the view has gone meanwhile, so the fetch still serves the next editor.
        loaded.set(language, support);
        // This takes the plugin out of the configuration too, and so calls its `destroy`.
        if (isWanted) view.dispatch({ effects: slot.reconfigure(support) });
      },
      () => {},
    );
    return {
      destroy() {
        isWanted = false;
      },
    };
  });
  return slot.of(loader);
}
