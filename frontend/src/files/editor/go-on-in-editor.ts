import type { FileTab, TextPlace } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { isFocusNowhere, passFocusOn } from "#shared/runtime/ground/page/focus.ts";

interface FileEditor {
  showPlace(place: TextPlace): void;
  /** At the caret, which comes into view. */
  write(words: string): void;
  focus(): void;
}

/** Begins where the user was in the last editor of the file, with what was written since. */
export function goOnInEditor(tab: FileTab, editor: FileEditor) {
  const { placeToShow, takeEarlyWords } = tab;
  if (placeToShow) editor.showPlace(placeToShow);
  tab.placeToShow = tab.takeEarlyWords = null;
  if (!takeEarlyWords) return;
  const goOn = (words: string, field?: Element) => {
    // A palette that was opened meanwhile gives the keyboard back to whom it had it from.
    if (field) passFocusOn(field, () => editor.focus());
    // First, so that the browser's caret goes along with the words.
    if (isFocusNowhere()) editor.focus();
    if (!tab.content.readOnly) editor.write(words);
  };
  // An editor that has only just opened is still given its text.
  queueMicrotask(() => takeEarlyWords(goOn));
}
