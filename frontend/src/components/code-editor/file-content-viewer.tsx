/*
 * Mounts a read-only CodeMirror view in a React frame. The hunks read from the diff feed both the
 * overlay and the first scroll position. The view is never updated in place: a change of text,
 * name, language or diff destroys it and builds another.
 */
import { EditorView, lineNumbers } from "@codemirror/view";
import { useLayoutEffect, useRef } from "react";
import { CodeEditorFrame } from "./code-editor-frame.ts";
import { diffOverlayExtensions } from "./diff-overlay.ts";
import { editorAppearance } from "./editor-appearance.ts";
import { languageForFileName } from "./editor-languages.ts";
import { editorLanguageSupport } from "./language-support.ts";
import { reading } from "./reading.ts";
import { parseUnifiedDiffHunks } from "./unified-diff.ts";

interface FileContentViewerProps {
  filename: string;
  content: string;
  /** A unified diff whose new side is `content`. */
  diff?: string;
}

/** The text of a file, read-only, with the lines marked that a diff has changed. Begins at the first of them. */
export function FileContentViewer({ filename, content, diff }: FileContentViewerProps) {
  const frame = useRef<HTMLDivElement>(null);
  const language = languageForFileName(filename);

  // A layout effect runs before the browser paints, so the frame is not seen empty first.
  useLayoutEffect(() => {
    const hunks = diff ? parseUnifiedDiffHunks(content, diff) : [];
    const extensions = [
      editorAppearance,
      lineNumbers(),
      reading,
      EditorView.contentAttributes.of({ "aria-label": filename }),
      editorLanguageSupport(language),
      diffOverlayExtensions(hunks),
    ];
    const parent = frame.current ?? undefined;
    const [first] = hunks;
    // Without a diff, or with one that yields no hunks, `first` is undefined and the view begins
    // at its top.
    const scrollTo = first && EditorView.scrollIntoView(first.start, { y: "center" });
    const view = new EditorView({ doc: content, extensions, parent, scrollTo });
    return () => view.destroy();
  }, [language, filename, content, diff]);

  return <CodeEditorFrame ref={frame} />;
}
