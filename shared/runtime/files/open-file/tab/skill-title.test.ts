import { expect, test } from "vitest";
import { withFrontmatterField } from "../../../../sync/frontmatter.ts";
import { skillTitle } from "./skill-title.ts";

test.each([
  ["---\nname: Weekly report\n---\n", "skills/digest/SKILL.md", "Weekly report"],
  [withFrontmatterField("", "name", '"Daily": #1'), "SKILL.md", '"Daily": #1'],
  ["Body", "skills/digest/SKILL.md", "digest"],
  ["", "SKILL.md", "SKILL.md"],
])("calls the skill %j at %s %j", (text, path, title) => {
  expect(skillTitle(text, path)).toBe(title);
});
