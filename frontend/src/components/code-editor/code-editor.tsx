import { defaultKeymap, history, historyKeymap, indentWithTab } from "@codemirror/commands";
import { bracketMatching, foldGutter } from "@codemirror/language";
import { Compartment, EditorState, type Extension } from "@codemirror/state";
import {
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers as lineNumberGutter,
} from "@codemirror/view";
import { useEffectEvent, useLayoutEffect, useMemo, useRef } from "react";
import { CodeEditorFrame } from "./code-editor-frame.ts";
import { editorAppearance } from "./editor-appearance.ts";
import { type EditorLanguage, languageForFileName } from "./editor-languages.ts";
import { EditorText, type TextOwner } from "./editor-text.ts";
import { editorLanguageSupport } from "./language-support.ts";
import { restingSelection } from "./resting-selection.ts";

export interface CodeEditorProps extends Partial<TextOwner> {
  value: string;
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
  history(),
  keymap.of([...defaultKeymap, ...historyKeymap, indentWithTab]),
  restingSelection,
  highlightActiveLine(),
  highlightActiveLineGutter(),
  bracketMatching(),
];

const folding = foldGutter({ openText: "▾", closedText: "▸" });

/** It can have the keyboard, so that its text can be selected and copied without a mouse. */
const reading: Extension = [
  EditorState.readOnly.of(true),
  EditorView.editable.of(false),
  EditorView.contentAttributes.of({ tabindex: "0" }),
];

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
  const editor = useRef<{ view: EditorView; text: EditorText } | null>(null);

  const chosen = useMemo<Extension>(
    () => [
      editorLanguageSupport(language),
      lineNumbers ? lineNumberGutter() : [],
      lineWrapping ? EditorView.lineWrapping : [],
      readOnly ? reading : [],
      extraExtensions ?? [],
    ],
    [language, lineNumbers, lineWrapping, readOnly, extraExtensions],
  );

  const open = useEffectEvent((owner: TextOwner, save: () => boolean) => {
    const text = new EditorText(value, owner);
    const view = new EditorView({
      doc: value,
      extensions: [
        editing,
        EditorView.updateListener.of(text.follow),
        keymap.of([{ key: "Mod-s", run: save }]),
        options.of(chosen),
        folding,
      ],
      parent: frame.current ?? undefined,
    });
    editor.current = { view, text };
    props.onViewReady?.(view);
  });
  const close = useEffectEvent(() => {
    editor.current?.text.report();
    editor.current?.view.destroy();
    editor.current = null;
    props.onViewReady?.(null);
  });
  const changed = useEffectEvent<TextOwner["onChange"]>((...change) => props.onChange?.(...change));
  const changeWaits = useEffectEvent<TextOwner["onChangeWaiting"]>((...change) =>
    props.onChangeWaiting?.(...change),
  );
  const save = useEffectEvent(() => props.onSave?.());

  useLayoutEffect(() => {
    const owner: TextOwner = {
      onChange: (text, isUserEdit) => changed(text, isUserEdit),
      onChangeWaiting: (report, isUserEdit) => changeWaits(report, isUserEdit),
    };
    open(owner, () => {
      save();
      return true;
    });
    return () => close();
  }, []);

  useLayoutEffect(() => {
    const { view } = editor.current ?? {};
    if (view && options.get(view.state) !== chosen) {
      view.dispatch({ effects: options.reconfigure(chosen) });
    }
  }, [chosen]);

  useLayoutEffect(() => {
    editor.current?.text.take(editor.current.view, value);
  }, [value]);

  useLayoutEffect(() => {
    if (editor.current && lineTarget) selectLines(editor.current.view, lineTarget);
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
