import { Refusal } from "../../refusal.ts";

/** For a change that was made from what the file had before. The agent reads it again. */
export const fileChanged = () =>
  new Refusal(409, "Somebody has changed the file since it was read. Read it again.");
