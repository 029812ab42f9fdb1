/**
 * The steps that lead from an empty file to today's tables, in order. Each file remembers by name
 * which it has taken: a step that is in use never changes, and what comes later is a new one.
 */
export const schemaSteps: Record<string, string> = {
  // The id tells clients whether a position they hold was reached in this very database.
  database_identity: `
    CREATE TABLE database_identity (id TEXT NOT NULL) STRICT;
    INSERT INTO database_identity VALUES (lower(hex(randomblob(16))));`,
};
