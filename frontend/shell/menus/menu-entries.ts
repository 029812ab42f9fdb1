import type { MenuItem, System } from "#platform/desktop/contract.ts";
import { toError } from "#shared/to-error.ts";
import type { MenuLabel, MenuLabels } from "./menu-labels.ts";

const editRoles = [
  ["undo", "redo"],
  ["cut", "copy", "paste", "pasteAndMatchStyle", "selectAll"],
] as const;

/** Of the menus that the shell makes itself, in the user's language. */
export class MenuEntries {
  constructor(
    private readonly labels: MenuLabels,
    private readonly system: System,
  ) {}

  of(name: MenuLabel, click: () => void): MenuItem {
    return { label: this.labels.of(name), click };
  }

  /** It may fail, and the user has nothing to see it by. */
  attempting(name: MenuLabel, run: () => Promise<unknown>): MenuItem {
    const title = this.labels.of(name);
    return this.of(name, () => {
      run().catch((error) => this.system.notify({ title, body: toError(error).message }));
    });
  }

  copying(name: MenuLabel, text: string): MenuItem {
    return this.of(name, () => this.system.writeClipboard(text));
  }

  copyingLink(url: string): MenuItem {
    const [, recipient] = /^mailto:([^?]*)/i.exec(url) ?? [];
    if (recipient) return this.copying("copyEmailAddress", recipient);
    return this.copying("copyLinkAddress", url);
  }

  edit(role: MenuLabel): MenuItem {
    return { role, label: this.labels.of(role) };
  }

  /** For something that text can be typed into. */
  get editGroups(): MenuItem[][] {
    return editRoles.map((roles) => roles.map((role) => this.edit(role)));
  }
}

/** With a line between each two. */
export function joinGroups(groups: MenuItem[][]): MenuItem[] {
  const separator: MenuItem = { type: "separator" };
  const shown = groups.filter(({ length }) => length > 0);
  return shown.flatMap((group) => [separator, ...group]).slice(1);
}
