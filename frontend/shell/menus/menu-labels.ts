import { isRecord } from "#shared/json.ts";

const defaults = {
  undo: "Undo",
  redo: "Redo",
  cut: "Cut",
  copy: "Copy",
  paste: "Paste",
  pasteAndMatchStyle: "Paste and match style",
  selectAll: "Select all",
  copyEmailAddress: "Copy email address",
  copyLinkAddress: "Copy link address",
  saveImageAs: "Save image as…",
  copyImage: "Copy image",
  copyImageAddress: "Copy image address",
};

export type MenuLabel = keyof typeof defaults;

/** The texts of the menus that the shell makes itself. It has no catalogues, so pages send it theirs. */
export class MenuLabels {
  private labels = defaults;

  of(name: MenuLabel): string {
    return this.labels[name];
  }

  replace(labels: unknown) {
    if (!isRecord(labels)) return;
    const isText = ([, text]: [string, unknown]) => typeof text === "string" && text !== "";
    this.labels = { ...defaults, ...Object.fromEntries(Object.entries(labels).filter(isText)) };
  }
}
