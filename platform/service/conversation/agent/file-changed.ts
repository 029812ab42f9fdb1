import { Refusal } from "../../refusal.ts";

/** For a change that was made from what the file had before, or from memory. */
export const fileChanged = () =>
  new Refusal(
    409,
    "This file has another text than you know. Read it again. If that is too long for one answer, change it by edits.",
  );
