import { type Statement, sql } from "./sql.ts";

/** The text of a file as it was before the user began to change it. */
export function selectEditedText(id: string, fingerprint: string): Statement {
  return sql`SELECT text FROM edited_texts WHERE id = ${id} AND fingerprint = ${fingerprint}`;
}

export function writeEditedText(id: string, fingerprint: string, text: string): Statement {
  return sql`
    INSERT OR REPLACE INTO edited_texts (id, fingerprint, text)
    VALUES (${id}, ${fingerprint}, ${text})`;
}

export function moveEditedText(id: string, movedId: string): Statement {
  return sql`UPDATE OR REPLACE edited_texts SET id = ${movedId} WHERE id = ${id}`;
}

export function deleteEditedText(id: string): Statement {
  return sql`DELETE FROM edited_texts WHERE id = ${id}`;
}
