/*
 * Checks the path from the traits of a row to its category, and from two categories to the answer
 * whether a drop is allowed. Drops are written as short texts that endpoint turns into both sides
 * of a drag, and each pair is put to the rule within a container and the rule across containers.
 */
import { expect, test } from "vitest";
import { canDropAcrossContainers, canDropDriveNode } from "./drop-rules.ts";
import { driveNodeBehaviors } from "./node-behaviors.ts";
import {
  classifyDriveNode,
  type DriveNodeCategory,
  type DriveNodeTraits,
} from "./node-category.ts";

// Rows with several traits fix which one wins: the trash beats the kind, an error beats git, and a
// published app counts as a skill only while "skill" is its sole component type.
test.each<[DriveNodeTraits, DriveNodeCategory]>([
  [{ type: "mount", isTrashed: true }, "trash:item"],
  [{ type: "mount", isGitBacked: true, hasGitError: true }, "drive:mount:error"],
  [{ type: "mount", isGitBacked: true }, "drive:mount:git"],
  [{ type: "app", componentTypes: ["skill"], isPublished: true }, "drive:app:skill"],
  [{ type: "app", componentTypes: ["skill", "ui"], isPublished: true }, "drive:app:published"],
  [{ type: "app", containerType: "app" }, "drive:app:file"],
  [{ type: "folder", containerType: "storage", isFsEntry: true }, "drive:storage:folder"],
  [{ type: "storage", isManaged: true }, "drive:storage:managed"],
  [{}, "drive:folder"],
])("a row with %o is a %s", (traits, category) => {
  expect(classifyDriveNode(traits)).toBe(category);
});

/** A row as "kind container path"; "root" and "trash" are the zones. */
function endpoint(text: string) {
  // Words that are left out become undefined, so "drive:storage s" has a container but no path.
  const [category, containerId, path] = text.split(" ") as [DriveNodeCategory, string?, string?];
  // A zone's text also lands in category, where it is no real kind. That does no harm, as the rule
  // within a container looks at the zone first and the other one stops at the missing containerId.
  const zone = text === "root" || text === "trash" ? text : undefined;
  return { category, containerId, path, zone } as const;
}

// "a" onto "ab" passes because the subtree check compares with "a/", while "a/b/" loses its
// trailing slash and is still found below "a".
test.each<[string, string, within: boolean, across: boolean]>([
  ["drive:storage:file s a/x", "drive:storage s", true, false],
  ["drive:storage:file s a/x", "drive:storage:managed s", true, false],
  ["drive:storage:file s x", "drive:storage:folder t a", false, true],
  ["drive:mount:file m x", "drive:mount m", true, false],
  ["drive:mount:file m x", "drive:mount:git n", false, true],
  ["drive:app:folder a x", "drive:app:source a", true, false],
  ["drive:storage:folder s a", "drive:storage:folder s a", false, false],
  ["drive:storage:folder s a", "drive:storage:folder s a/b/", false, false],
  ["drive:storage:folder s a", "drive:storage:folder s ab", true, false],
  ["drive:folder f docs", "drive:app b", false, false],
  ["drive:storage:file s x", "drive:storage:file s y", false, false],
  ["drive:storage:file s x", "drive:folder f docs", false, false],
  ["drive:folder f docs", "trash", true, false],
  ["drive:mount m", "trash", false, false],
  ["drive:mount:error m", "trash", true, false],
  ["trash:item i", "root", true, false],
  ["trash:item i old", "drive:folder f docs", true, false],
  ["drive:storage s", "root", false, false],
])("dragging %s onto %s: within %s, across %s", (dragged, target, within, across) => {
  const [from, to] = [endpoint(dragged), endpoint(target)];
  expect([canDropDriveNode(from, to), canDropAcrossContainers(from, to)]).toEqual([within, across]);
});

test("a mount is deleted only when it has failed, and opened only when it has not", () => {
  // The git mount has both flags from the inert base, by way of mount; the failed one overrides
  // both.
  const { "drive:mount:git": sound, "drive:mount:error": failed } = driveNodeBehaviors;
  expect([sound.canDelete, sound.canOpen, failed.canDelete, failed.canOpen]).toEqual([
    false,
    true,
    true,
    false,
  ]);
});
