import { t } from "@lingui/core/macro";
import type { Editor } from "@tiptap/core";
import { NodeSelection } from "@tiptap/pm/state";
import { autorun } from "mobx";
import { parseUrl } from "#shared/url/own-addresses.ts";
import type { CurrentDocumentProps } from "./document-props.ts";
import { Picture } from "./markdown/document-nodes.ts";

/** A picture of the text, which the owner of the editor finds. One that may not load by itself waits for a press, or for Enter. */
export const pictureNode = (props: CurrentDocumentProps) => {
  const isHeld = (src: string) => props().pictureGate?.mayLoad(src) === false;
  const load = async (picture: HTMLImageElement, src: string) => {
    const found = await (props().resolvePicture?.(src) ?? src);
    if (found) picture.src = found;
  };
  const drawHeld = (src: string) => {
    const button = document.createElement("button");
    const host = parseUrl(src)?.host ?? src;
    Object.assign(button, { type: "button", textContent: t`Show pictures from ${host}` });
    button.addEventListener("click", () => props().pictureGate?.letIn(src));
    return button;
  };

  return Picture.extend({
    addKeyboardShortcuts: () => ({
      Enter: ({ editor }) => {
        const src = selectedPicture(editor);
        if (src === null || !isHeld(src)) return false;
        props().pictureGate?.letIn(src);
        return true;
      },
    }),
    addNodeView:
      () =>
      ({ node }) => {
        const { src, alt, title } = node.attrs;
        const dom = document.createElement("span");
        // The same one for a file that changes: what it shows stays until there is something newer.
        const picture = Object.assign(document.createElement("img"), { alt, title: title ?? "" });
        const stop = autorun(() => {
          dom.replaceChildren(isHeld(src) ? drawHeld(src) : picture);
          if (isHeld(src)) return;
          load(picture, src).catch((error) => console.warn("[editor] picture not found:", error));
        });
        return {
          dom,
          destroy: stop,
          ignoreMutation: () => true,
          stopEvent: ({ target }) => target instanceof HTMLButtonElement,
        };
      },
  });
};

function selectedPicture({ state: { selection } }: Editor): string | null {
  const isPicture = selection instanceof NodeSelection && selection.node.type.name === Picture.name;
  return isPicture ? selection.node.attrs.src : null;
}
