import { foldLetters } from "../fold-letters.ts";
import type { SqlValue } from "./engine.ts";

/** What statements call beside SQLite's own functions. Each database that they run on has these. */
export const sqlFunctions = {
  fold_letters: (text: SqlValue) => (typeof text === "string" ? foldLetters(text) : null),
};
