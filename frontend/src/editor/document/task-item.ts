import { InputRule } from "@tiptap/core";
import { TaskItem } from "@tiptap/extension-list";
import type { Node } from "@tiptap/pm/model";
import { TextSelection, type Transaction } from "@tiptap/pm/state";

/** Makes a task of the item of another list at `position`, with a list of its own between the other items. */
function makeTask(tr: Transaction, position: number, checked: boolean): boolean {
  const $position = tr.doc.resolve(position);
  const item = $position.node(-1);
  if (item.type.name !== "listItem" || $position.index(-1) > 0) return false;
  const { type, attrs, children } = $position.node(-2);
  const { taskList, taskItem } = tr.doc.type.schema.nodes;
  if (!taskList || !taskItem) return false;

  const index = $position.index(-2);
  const startOf = (count: number) => ({
    ...attrs,
    start: (attrs.start ?? 1) + count * (attrs.step ?? 1),
  });
  const sign = attrs.sign ?? (type.name === "orderedList" ? "." : null);
  const task = taskItem.create({ ...item.attrs, checked }, item.content);
  const above = index > 0 ? [type.create(attrs, children.slice(0, index))] : [];
  const below = children.slice(index + 1);
  const lists = [...above, taskList.create({ ...startOf(index), sign }, task)];
  if (below.length > 0) lists.push(type.create(startOf(index + 1), below));
  const start = $position.before(-2);
  tr.replaceWith(start, $position.after(-2), lists);
  const taskStart = start + (above[0]?.nodeSize ?? 0);
  tr.setSelection(TextSelection.near(tr.doc.resolve(taskStart)));
  return true;
}

/** A task whose box is the program's own, so that only this code answers a press. */
export const TaskItemWithCheckbox = TaskItem.extend({
  addInputRules() {
    // The "- " before a box has made an item of the line already.
    const boxInItem = new InputRule({
      find: /^\[([ x]?)\]\s$/,
      handler({ state: { tr }, range, match }) {
        tr.delete(range.from, range.to);
        return makeTask(tr, range.from, match[1] === "x") ? undefined : null;
      },
    });
    return [boxInItem, ...(this.parent?.() ?? [])];
  },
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
