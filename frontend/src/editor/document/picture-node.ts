import type { CurrentDocumentProps } from "./document-props.ts";
import { Picture } from "./markdown/document-nodes.ts";

/** A picture of the text, which the owner of the editor finds. */
export const pictureNode = (props: CurrentDocumentProps) =>
  Picture.extend({
    addNodeView:
      () =>
      ({ node }) => {
        const { src, alt, title } = node.attrs;
        const dom = Object.assign(document.createElement("img"), { alt, title: title ?? "" });
        const show = async () => {
          const found = await (props().resolvePicture?.(src) ?? src);
          if (found) dom.src = found;
        };
        show().catch((error) => console.warn("[editor] picture not found:", error));
        return { dom };
      },
  });
