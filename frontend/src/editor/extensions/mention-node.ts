import { Node, type Range } from "@tiptap/core";
import type { Attrs } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { Suggestion, type SuggestionOptions } from "@tiptap/suggestion";
import { action, type ObservableSet, observable } from "mobx";
import { type Mention, mentionDetails } from "#shared/types/mention.ts";
import { mentionMarkdownLink, normalizeMention } from "#shared/url/mention-links.ts";
import { parseMentionLink } from "#shared/url/parse-mention-link.ts";

const badgeClass = "chat-mention-badge";

/** The place of one mention in the editor's surface, into which React draws its chip. */
export class ChipSlot {
  private static count = 0;

  readonly key = ChipSlot.count++;
  readonly dom = Object.assign(document.createElement("span"), { className: badgeClass });
  @observable accessor isSelected = false;

  constructor(readonly mention: Mention) {}

  @action setSelected(isSelected: boolean) {
    this.isSelected = isSelected;
  }
}

/** A mention as one character of the text, and the "@" that begins one. */
export function mentionNode(
  chips: ObservableSet<ChipSlot>,
  menu: { suggestionOptions(): Omit<SuggestionOptions, "editor"> },
) {
  return Node.create({
    name: "mention",
    // The menu hears Enter and Tab before the field's keys do.
    priority: 1200,
    group: "inline",
    inline: true,
    atom: true,
    addAttributes: () => ({
      ...Object.fromEntries(
        ["id", "type", "label", ...mentionDetails].map((name) => [
          name,
          { default: "", parseHTML: (element: HTMLElement) => Object(readChip(element))[name] },
        ]),
      ),
      showTabMarker: { default: false, parseHTML: (element) => readChip(element)?.showTabMarker },
    }),
    // Markup can come from anywhere, so only its link is believed.
    parseHTML: () => [{ tag: `.${badgeClass}`, getAttrs: (element) => !!readChip(element) && {} }],
    renderHTML: ({ node: { attrs } }) => [
      "span",
      { class: badgeClass, "data-url": attrs.url },
      attrs.label,
    ],
    renderText: ({ node: { attrs } }) =>
      mentionMarkdownLink({ label: attrs.label, url: attrs.url }),
    addNodeView: () =>
      action(({ node }) => {
        const chip = new ChipSlot(mentionOf(node.attrs));
        chips.add(chip);
        return {
          dom: chip.dom,
          selectNode: () => chip.setSelected(true),
          deselectNode: () => chip.setSelected(false),
          destroy: action(() => void chips.delete(chip)),
        };
      }),
    addProseMirrorPlugins() {
      return [Suggestion({ editor: this.editor, ...menu.suggestionOptions() })];
    },
  });
}

/** Puts a mention and one blank in place of the range, and the caret behind them. */
export function insertMentionAt(view: EditorView, { from, to }: Range, mention: Mention) {
  const attrs = normalizeMention(mention);
  view.focus();
  const { tr, schema } = view.state;
  tr.setSelection(TextSelection.between(tr.doc.resolve(from), tr.doc.resolve(to)));
  tr.replaceSelectionWith(schema.node("mention", attrs));
  const { $from: after } = tr.selection;
  if (!after.nodeAfter?.text?.startsWith(" ")) tr.insertText(" ");
  view.dispatch(tr.setSelection(TextSelection.create(tr.doc, after.pos + 1)).scrollIntoView());
}

function readChip(element: HTMLElement): Mention | null {
  return parseMentionLink(element.dataset.url ?? "", element.textContent);
}

function mentionOf(attrs: Attrs): Mention {
  const given = Object.entries(attrs).filter(([, value]) => value);
  return { id: "", type: "file", label: "", ...Object.fromEntries(given) };
}
