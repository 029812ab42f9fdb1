import { Refusal } from "../../refusal.ts";

/** For a change that was made from what the file had before, or from memory. */
export const fileChanged = () =>
  new Refusal(
    409,
    "This file has another text than you know. Read it again as a whole, or change it by edits.",
  );
