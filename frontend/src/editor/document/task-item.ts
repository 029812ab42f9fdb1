import { TaskItem } from "@tiptap/extension-list";
import type { Node } from "@tiptap/pm/model";

/** A task whose box is the program's own, so that only this code answers a press. */
export const TaskItemWithCheckbox = TaskItem.extend({
  addNodeView:
    () =>
    ({ node, getPos, editor }) => {
      const dom = document.createElement("li");
      const side = document.createElement("label");
      const checkbox = Object.assign(document.createElement("input"), { type: "checkbox" });
      const contentDOM = document.createElement("div");
      side.contentEditable = "false";
      side.append(checkbox);
      dom.append(side, contentDOM);
      dom.dataset.type = "taskItem";

      const show = ({ attrs, firstChild }: Node) => {
        checkbox.checked = attrs.checked;
        checkbox.ariaLabel = firstChild?.textContent ?? "";
        dom.dataset.checked = String(attrs.checked);
        for (const name of ["added", "removed"]) {
          dom.classList.toggle(`editor-diff-${name}`, attrs.comparison === name);
        }
      };
      show(node);

      // The caret stays where it is.
      checkbox.addEventListener("mousedown", (event) => event.preventDefault());
      checkbox.addEventListener("change", () => {
        const { checked } = checkbox;
        const position = getPos();
        if (!editor.isEditable || position === undefined) {
          checkbox.checked = !checked;
          return;
        }
        const { tr } = editor.state;
        const attrs = { ...tr.doc.nodeAt(position)?.attrs, checked, isStarted: false };
        editor.view.dispatch(tr.setNodeMarkup(position, undefined, attrs));
      });

      return {
        dom,
        contentDOM,
        update(updated) {
          if (updated.type !== node.type) return false;
          show(updated);
          return true;
        },
        // What the browser notes of its own box is no change of the text.
        ignoreMutation: ({ type, target }) => type !== "selection" && !contentDOM.contains(target),
      };
    },
});
