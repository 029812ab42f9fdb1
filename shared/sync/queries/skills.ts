/*
 * Reads skills that are not marked as deleted: those of a space, sorted without regard to ASCII
 * case, or a single one by its id. Disabled skills are listed too, with their `enabled` flag.
 */
import { type Maybe, type Query, sqlIfGiven } from "./sql.ts";

export function selectSkills(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, name, description, enabled, always_active, container_drive_item_id, file_path
    FROM skills WHERE space_id = ${spaceId} AND deleted_at IS NULL ORDER BY LOWER(name) ASC`;
}

export function selectSkillById(skillId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, space_id, container_drive_item_id, file_path FROM skills
    WHERE id = ${skillId} AND deleted_at IS NULL`;
}
