export type ComposerMenuAction = "mode" | "attach-files";

type Separator = { kind: "separator" };

export function isSelectableMenuItem({ kind }: { kind: string }): boolean {
  return kind !== "separator" && kind !== "back";
}

/** The items of all groups, with a separator between those groups that have any. */
export function joinMenuGroups<Item>(...groups: (readonly Item[])[]): (Item | Separator)[] {
  return groups
    .filter((group) => group.length > 0)
    .flatMap<Item | Separator>((group) => [{ kind: "separator" }, ...group])
    .slice(1);
}
