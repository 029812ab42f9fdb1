import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { bracketMatching, foldGutter } from "@codemirror/language";
import { Compartment, type Extension, type Text } from "@codemirror/state";
import {
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers as lineNumberGutter,
  type ViewUpdate,
} from "@codemirror/view";
import { useEffectEvent, useLayoutEffect, useMemo, useRef } from "react";
import { CodeEditorFrame } from "./code-editor-frame.ts";
import { editorAppearance } from "./editor-appearance.ts";
import { type EditorLanguage, languageForFileName } from "./editor-languages.ts";
import { indentation } from "./indentation.ts";
import { editorLanguageSupport } from "./language-support.ts";
import { lineDirections } from "./line-directions.ts";
import { reading } from "./reading.ts";
import { restingSelection } from "./resting-selection.ts";
import { isFromOwner, takeText } from "./text-from-owner.ts";

/** A string, or the last document that the editor has reported. */
type EditorValue = { toString(): string };

export interface CodeEditorProps {
  value: EditorValue;
  /** Gets the document, since the text of a large one takes long to put together. Its lines end with "\n". */
  onChange?: (document: Text) => void;
  /** Wins over `filename`. */
  language?: EditorLanguage;
  filename?: string;
  readOnly?: boolean;
  lineNumbers?: boolean;
  lineWrapping?: boolean;
  height?: string;
  onSave?: () => void;
  /** A new list takes the place of the old one, and begins with the state that it had at first. */
  extraExtensions?: readonly Extension[];
  onViewReady?: (view: EditorView | null) => void;
  /** Lines count from 1. Each new record selects them and brings them into view. */
  lineTarget?: { startLine: number; endLine: number } | null;
}

const editing: Extension = [
  editorAppearance,
  EditorView.contentAttributes.of({ "data-own-keys": "" }),
  history(),
  keymap.of([...defaultKeymap, ...historyKeymap, indentWithTab]),
  restingSelection,
  highlightActiveLine(),
  highlightActiveLineGutter(),
  bracketMatching(),
];

const folding = foldGutter({ openText: "▾", closedText: "▸" });

/** What may change while an editor runs. */
const options = new Compartment();

/**
 * Shows and edits source text. Tab indents; after Escape it leaves the editor. The code is large: whoever
 * is in the first download takes it by `import()`.
 */
export function CodeEditor(props: CodeEditorProps) {
  const { value, readOnly = false, lineNumbers = true, lineWrapping = false } = props;
  const { filename = "", language = languageForFileName(filename) } = props;
  const { extraExtensions, lineTarget, height } = props;
  const frame = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView | null>(null);
  /** The text as its owner knows it. */
  const known = useRef<EditorValue>("");

  const chosen = useMemo<Extension>(
    () => [
      EditorView.contentAttributes.of({ "aria-label": filename }),
      editorLanguageSupport(language),
      indentation(filename),
      lineNumbers ? lineNumberGutter() : [],
      lineWrapping ? [EditorView.lineWrapping, lineDirections] : [],
      readOnly ? reading : [],
      extraExtensions ?? [],
    ],
    [language, filename, lineNumbers, lineWrapping, readOnly, extraExtensions],
  );

  const report = useEffectEvent((update: ViewUpdate) => {
    const { state, transactions } = update;
    if (!update.docChanged || transactions.some(isFromOwner)) return;
    known.current = state.doc;
    props.onChange?.(state.doc);
  });
  const save = useEffectEvent(() => {
    props.onSave?.();
    return true;
  });
  const setView = useEffectEvent((view: EditorView | null) => {
    editor.current = view;
    props.onViewReady?.(view);
  });
  const initial = useEffectEvent(() => {
    known.current = value;
    return { doc: value.toString(), chosen };
  });

  useLayoutEffect(() => {
    const { doc, chosen } = initial();
    const view = new EditorView({
      doc,
      extensions: [
        editing,
        EditorView.updateListener.of((update) => report(update)),
        keymap.of([{ key: "Mod-s", run: () => save() }]),
        options.of(chosen),
        folding,
      ],
      parent: frame.current ?? undefined,
    });
    setView(view);
    return () => {
      view.destroy();
      setView(null);
    };
  }, []);

  useLayoutEffect(() => {
    const view = editor.current;
    if (view && options.get(view.state) !== chosen) {
      view.dispatch({ effects: options.reconfigure(chosen) });
    }
  }, [chosen]);

  useLayoutEffect(() => {
    if (!editor.current || value === known.current) return;
    known.current = value;
    takeText(editor.current, value.toString());
  }, [value]);

  useLayoutEffect(() => {
    if (editor.current && lineTarget) selectLines(editor.current, lineTarget);
  }, [lineTarget]);

  return <CodeEditorFrame ref={frame} style={{ height }} data-allow-shell-tab-focus="true" />;
}

function selectLines(view: EditorView, lines: { startLine: number; endLine: number }) {
  const { doc } = view.state;
  const lineAt = (number: number) => doc.line(Math.max(1, Math.min(number, doc.lines)));
  const anchor = lineAt(lines.startLine).from;
  view.dispatch({
    selection: { anchor, head: lineAt(lines.endLine).to },
    effects: EditorView.scrollIntoView(anchor, { y: "center" }),
  });
}
