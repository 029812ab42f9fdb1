import { Hono } from "hono";
import { requireIdentity } from "../auth/require-identity.ts";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

/** Turns a dictation into text. */
export function transcriptionRoutes(parts: ServiceParts): Hono<ServiceEnv> {
  const { models, spaces, tokens, transcripts } = parts;
  return new Hono<ServiceEnv>().post("/", requireIdentity(tokens), async (c) => {
    const form = await c.req.formData().catch(() => new FormData());
    const audio = form.get("audio");
    if (!(audio instanceof File) || audio.size === 0) {
      throw new Refusal(400, "There is no audio in this request.");
    }
    if (!spaces.hasMember(String(form.get("spaceId")), c.get("identity"))) {
      throw new Refusal(403, "This space is not yours.");
    }
    if (!models) return c.json({ text: transcripts.take() });
    if (!models.settings.transcriptionName) {
      throw new Refusal(501, "The setting TRANSCRIPTION_MODEL is missing.");
    }
    const text = await models.transcribe(audio, String(form.get("prompt") ?? "") || undefined);
    return c.json({ text });
  });
}
