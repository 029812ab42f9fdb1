import { Extension } from "@tiptap/core";
import { Fragment, type Schema, Slice } from "@tiptap/pm/model";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { explicitUrlFor, loadTopLevelDomains } from "#shared/url/typed-address.ts";
import type { CurrentProps, RichTextInputProps } from "../field.ts";
import { parseInlineNodes } from "../message-text.ts";
import { linesOfMarkup, withMovedDigits } from "../moved-digits.ts";
import { filesAlone } from "./files-alone.ts";

/** Pastes files to the owner, and text without its formatting but with its mentions, and its raised digits. */
export function pasteHandler(props: CurrentProps) {
  return Extension.create({
    name: "pasteHandler",
    onCreate() {
      // A paste cannot wait for them.
      if (props().pasteSingleLinkAsPlainTextWhenEmpty) void loadTopLevelDomains();
    },
    addProseMirrorPlugins: () => [
      new Plugin({
        key: new PluginKey("pasteHandler"),
        props: {
          handlePaste: (view, { clipboardData }) =>
            clipboardData !== null && paste(view, clipboardData, props()),
        },
      }),
    ],
  });
}

export function mentionFragmentFromText(text: string, schema: Schema): Fragment {
  return Fragment.fromJSON(schema, parseInlineNodes(text));
}

function paste(view: EditorView, clipboard: DataTransfer, props: RichTextInputProps): boolean {
  const { tr, schema } = view.state;
  const text = clipboard.getData("text/plain");
  const files = filesAlone(clipboard);

  if (props.pasteSingleLinkAsPlainTextWhenEmpty && !props.value.trim() && explicitUrlFor(text)) {
    tr.insertText(text.trim());
  } else if (props.onPasteFiles && files.length > 0) {
    props.onPasteFiles(files);
    return true;
  } else if (text) {
    const shown = withMovedDigits(text, linesOfMarkup(clipboard.getData("text/html")));
    tr.replaceSelection(new Slice(mentionFragmentFromText(shown, schema), 0, 0));
  } else {
    return false;
  }
  view.dispatch(tr.scrollIntoView());
  return true;
}
