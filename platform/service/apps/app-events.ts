import { z } from "zod";
import type { AppEvent, AppProcessRun, AppRuntimeError } from "#shared/types/app-preview.ts";

const error: z.ZodType<AppRuntimeError> = z.object({
  reason: z.literal("crashed"),
  message: z.string(),
  last_log_lines: z.string().optional(),
});

const line = z.object({
  timestamp: z.number(),
  message: z.string(),
  stream: z.enum(["stdout", "stderr"]),
});

const run: z.ZodType<AppProcessRun> = z.object({
  id: z.uuid(),
  componentId: z.string(),
  triggeredBy: z.enum(["manual", "schedule", "webhook"]),
  startedAt: z.number(),
  finishedAt: z.number().optional(),
  exitCode: z.number().optional(),
  given: line.optional(),
  lines: z.array(line).optional(),
});

/** What computers tell of apps. */
export const appEvent: z.ZodType<AppEvent> = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("app.state"),
    componentId: z.string(),
    attempt: z.number(),
    state: z.enum(["running", "stopped", "error"]),
    error: error.optional(),
  }),
  z.object({ type: z.literal("app.built"), componentId: z.string(), build: z.string() }),
  z.object({ type: z.literal("app.config-changed"), appId: z.string() }),
  z.object({ type: z.literal("app.files-changed"), appId: z.string() }),
  z.object({ type: z.literal("app.run"), run }),
]);
