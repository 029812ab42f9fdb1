import { z } from "zod";
import { mockTagsOf } from "../mock-tags.ts";

/** What a model has a user say. It names no script: those run on the user's device without asking. */
export const messageText = z
  .string()
  .trim()
  .min(1)
  .refine((text) => !text.startsWith("/play") && mockTagsOf(text).length === 0, {
    error: "Only users may have a script played: leave out /play and [mock:…].",
  });
