import { firstFreeName } from "#shared/sync/free-name.ts";
import { isUuid } from "#shared/sync/row-id.ts";
import { refuseLongName } from "../long-names.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { skillsFolder } from "./skill-rows.ts";

interface NewSkill {
  spaceId: string;
  skillId: string;
  name: string;
}

interface SkillPlace {
  containerId: string;
  filePath: string;
}

/**
 * Makes the file of a skill, and notes in its row where that lies. The row may come later, and the request
 * again.
 */
export function beginSkill(parts: ServiceParts, { spaceId, skillId, name }: NewSkill): SkillPlace {
  const { clock, containers, database, files, rows } = parts;
  const skill = rows.read("skills", skillId);
  if (!isUuid(skillId)) throw new Refusal(400, "This skill has no valid id.");
  if (skill && (skill.space_id !== spaceId || skill.deleted_at !== null)) {
    throw new Refusal(404, "This skill is no longer there.");
  }
  if (skill?.container_drive_item_id && skill.file_path) {
    return { containerId: skill.container_drive_item_id, filePath: skill.file_path };
  }

  refuseLongName(name, skill?.name);
  const { id: containerId } = containers.main(spaceId);
  const placeOf = (path: string) => ({ spaceId, containerId, computerId: null, path });
  const isTaken = (name: string) => files.exists(placeOf(`${skillsFolder}/${name}`));
  const wished = folderNameOf(name);
  const folder = firstFreeName(wished, isTaken);
  // Two skills of one name could not be told apart.
  const ownName = folder === wished ? name : folder;
  const filePath = `${skillsFolder}/${folder}/SKILL.md`;
  const now = clock.now();
  const row = skill ?? { space_id: spaceId, enabled: 1, always_active: 1, created_at: now };
  database.transaction(() => {
    const place = { container_drive_item_id: containerId, file_path: filePath, updated_at: now };
    // Before its file, for which another row would be made.
    rows.write("skills", skillId, { ...row, ...place, name: ownName });
    files.write(placeOf(filePath), Buffer.from(textOf(ownName)));
  });
  return { containerId, filePath };
}

function folderNameOf(name: string): string {
  const plain = name.trim().replace(/[/\\\p{Cc}]/gu, "-");
  return ["", ".", ".."].includes(plain) ? "New Skill" : plain;
}

function textOf(name: string): string {
  return `---\nname: ${JSON.stringify(name)}\ndescription: ""\nalwaysActive: true\n---\n\n`;
}
