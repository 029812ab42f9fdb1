import type { MenuItem, WebContents } from "./contract.ts";

/** Items with one of these roles need neither a label nor a click. */
const editLabels = {
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  pasteAndMatchStyle: "Paste and match style",
  selectAll: "Select all",
};

type EditRole = keyof typeof editLabels;

const isEditRole = (role = ""): role is EditRole => Object.hasOwn(editLabels, role);

export function labelOf({ label, role }: MenuItem): string {
  return label ?? (isEditRole(role) ? editLabels[role] : "");
}

/** `page` is the one that had the keyboard when the menu opened. */
export function chooseItem({ role, click }: MenuItem, page: WebContents | null) {
  if (isEditRole(role)) page?.[role]();
  else click?.();
}
