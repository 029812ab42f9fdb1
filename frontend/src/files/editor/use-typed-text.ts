import { computed, untracked } from "mobx";
import { useState } from "react";
import type { FileContent, TextSource } from "#shared/runtime/files/open-file/file-content.ts";

/**
 * The text of a file for an editor that hands back each change. Only a text from elsewhere has the view drawn
 * again: with the caret in a long text, React goes through all of it for any redraw.
 */
export function useTypedText(content: FileContent) {
  const [typed] = useState(() => {
    let last: TextSource | null = null;
    const isTyped = (_: TextSource, source: TextSource) => {
      const isKnown = source === last;
      // After a text from elsewhere, what was typed before it is one from elsewhere too.
      last = source;
      return isKnown;
    };
    return {
      source: computed(() => content.source, { equals: isTyped }),
      handleText(text: string) {
        last = text;
        content.setText(text);
      },
    };
  });
  typed.source.get();
  return { text: untracked(() => content.text), handleText: typed.handleText };
}
