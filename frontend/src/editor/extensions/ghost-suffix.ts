import { Extension } from "@tiptap/core";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import type { CurrentProps, GhostParts, RichTextInputProps } from "../field.ts";

export function ghostOf({ ghostParts, ghostSuffix }: RichTextInputProps): GhostParts | null {
  const ghost = ghostParts ?? { completion: ghostSuffix ?? "", detail: "" };
  return ghost.completion || ghost.detail ? ghost : null;
}

/** Draws a completion after the text, of which it is no part. */
export function ghostSuffix(props: CurrentProps) {
  const plugin = new Plugin({
    key: new PluginKey("ghostSuffix"),
    props: {
      decorations({ doc }) {
        const ghost = ghostOf(props());
        if (!ghost) return null;
        const widget = Decoration.widget(doc.content.size - 1, () => drawGhost(ghost), {
          side: 1,
          key: JSON.stringify(ghost),
        });
        return DecorationSet.create(doc, [widget]);
      },
    },
  });
  return Extension.create({ name: "ghostSuffix", addProseMirrorPlugins: () => [plugin] });
}

function drawGhost(ghost: GhostParts): HTMLElement {
  const span = (name: string, ...content: (Node | string)[]) => {
    const element = document.createElement("span");
    element.className = `omnibox-ghost-${name}`;
    element.append(...content);
    return element;
  };
  const parts = (["completion", "detail"] as const).filter((part) => ghost[part]);
  return span("suffix", ...parts.map((part) => span(part, ghost[part])));
}
