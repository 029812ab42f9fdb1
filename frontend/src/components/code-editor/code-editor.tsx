import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { bracketMatching, foldGutter } from "@codemirror/language";
import { EditorState, type Extension, Transaction } from "@codemirror/state";
import {
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers as lineNumberGutter,
  type ViewUpdate,
} from "@codemirror/view";
import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { CodeEditorFrame } from "./code-editor-frame.ts";
import { editorAppearance } from "./editor-appearance.ts";
import { type EditorLanguage, languageForFileName } from "./editor-languages.ts";
import { editorLanguageSupport } from "./language-support.ts";
import { type LineEnd, lineEndOf, withLineFeeds } from "./line-ends.ts";

export interface CodeEditorProps {
  value: string;
  /** Gets the whole text, with the line end that most lines of `value` have. */
  onChange?: (text: string, isUserEdit: boolean) => void;
  /** Wins over `filename`. */
  language?: EditorLanguage;
  filename?: string;
  readOnly?: boolean;
  lineNumbers?: boolean;
  lineWrapping?: boolean;
  height?: string;
  onSave?: () => void;
  /** A new list builds the editor anew, and its history is lost. */
  extraExtensions?: readonly Extension[];
  onViewReady?: (view: EditorView | null) => void;
  /** Lines count from 1. Each new record selects them and brings them into view. */
  lineTarget?: { startLine: number; endLine: number };
}

const editing: Extension = [
  editorAppearance,
  history(),
  keymap.of([...defaultKeymap, ...historyKeymap, indentWithTab]),
  highlightActiveLine(),
  highlightActiveLineGutter(),
  bracketMatching(),
];

const folding = foldGutter({ openText: "▾", closedText: "▸" });

/** Shows and edits source text. It is large: whoever is in the first download takes it by `import()`. */
export function CodeEditor(props: CodeEditorProps) {
  const { value, readOnly = false, lineNumbers = true, lineWrapping = false } = props;
  const { filename = "", language = languageForFileName(filename) } = props;
  const { extraExtensions, lineTarget, height } = props;
  const frame = useRef<HTMLDivElement>(null);
  const view = useRef<EditorView | null>(null);
  /** The text as its owner knows it. While `value` is that, no key press has to compare documents. */
  const known = useRef<{ text: string; lineEnd: LineEnd }>({ text: "", lineEnd: "\n" });

  const report = useEffectEvent(({ docChanged, state: { doc }, transactions }: ViewUpdate) => {
    if (!docChanged) return;
    known.current.text = doc.sliceString(0, doc.length, known.current.lineEnd);
    const isUserEdit = transactions.some((change) => change.annotation(Transaction.userEvent));
    props.onChange?.(known.current.text, isUserEdit);
  });
  const save = useEffectEvent(() => {
    props.onSave?.();
    return true;
  });
  const takeValue = useEffectEvent(() => {
    known.current = { text: value, lineEnd: lineEndOf(value) };
    return withLineFeeds(value);
  });
  const setView = useEffectEvent((next: EditorView | null) => {
    view.current = next;
    props.onViewReady?.(next);
  });

  useLayoutEffect(() => {
    const extensions = [
      editing,
      EditorView.updateListener.of((update) => report(update)),
      keymap.of([{ key: "Mod-s", run: () => save() }]),
      editorLanguageSupport(language),
      lineNumbers ? lineNumberGutter() : [],
      folding,
      lineWrapping ? EditorView.lineWrapping : [],
      readOnly ? [EditorState.readOnly.of(true), EditorView.editable.of(false)] : [],
      extraExtensions ?? [],
    ];
    const made = new EditorView({
      doc: takeValue(),
      extensions,
      parent: frame.current ?? undefined,
    });
    setView(made);
    return () => {
      made.destroy();
      setView(null);
    };
  }, [language, lineNumbers, lineWrapping, readOnly, extraExtensions]);

  useLayoutEffect(() => {
    if (!view.current || value === known.current.text) return;
    const { doc } = view.current.state;
    const insert = takeValue();
    if (insert === doc.toString()) return;
    view.current.dispatch({ changes: { from: 0, to: doc.length, insert } });
  }, [value]);

  useLayoutEffect(() => {
    if (view.current && lineTarget) selectLines(view.current, lineTarget);
  }, [lineTarget]);

  return <CodeEditorFrame ref={frame} style={{ height }} />;
}

function selectLines(view: EditorView, lines: NonNullable<CodeEditorProps["lineTarget"]>) {
  const { doc } = view.state;
  const lineAt = (number: number) => doc.line(Math.max(1, Math.min(number, doc.lines)));
  const anchor = lineAt(lines.startLine).from;
  view.dispatch({
    selection: { anchor, head: lineAt(lines.endLine).to },
    effects: EditorView.scrollIntoView(anchor, { y: "center" }),
  });
}
