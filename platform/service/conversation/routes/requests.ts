/*
 * Checks the bodies of chat requests before a handler works with them. Each schema is typed with
 * the shared type of its body, so the compiler notices when the two no longer fit. Fields that are
 * not listed here are dropped in parsing, so a new one has to be added before a handler can see
 * it.
 */
import { z } from "zod";
import { isUuid } from "#shared/sync/row-id.ts";
import type {
  ChatFileRef,
  ResumeRequestBody,
  SeenMessages,
  StopRequestBody,
  StreamRequestBody,
} from "#shared/types/chat.ts";

export const rowId = z.string().refine(isUuid, "This is no id.");

const record = z.record(z.string(), z.unknown());

/**
 * Also reads the files of stored messages. There a single entry that does not fit makes the whole
 * list count as empty, so a stricter rule would hide files that were accepted before.
 */
export const fileRefs: z.ZodType<ChatFileRef[]> = z.array(
  z.object({
    path: z.string(),
    fileType: z.enum(["image", "pdf", "text", "code", "binary"]).optional(),
    mimeType: z.string().optional(),
    fileName: z.string().optional(),
    containerId: z.string().optional(),
    width: z.number().optional(),
    height: z.number().optional(),
  }),
);

export const seenMessages: z.ZodType<SeenMessages> = z.object({
  order: z.number(),
  ids: z.array(z.string()),
});

/**
 * Blank content counts as none: "  " is refused unless a file or a `rerunMessageId` comes with it.
 */
export const streamRequest: z.ZodType<StreamRequestBody> = z
  .object({
    threadId: rowId,
    content: z.string().optional(),
    spaceId: z.string().optional(),
    modelId: z.string().optional(),
    files: fileRefs.optional(),
    userMessageId: rowId.optional(),
    rerunMessageId: rowId.optional(),
    truncateFromMessageId: rowId.optional(),
    truncateFromMessageOrder: z
      .object({ globalMessageOrder: z.number().nullable(), createdAt: z.number(), id: rowId })
      .optional(),
    truncateFromEarlierIds: z.array(rowId).optional(),
    seenMessages: seenMessages.optional(),
    writtenAt: z.number().optional(),
    sentAt: z.number().optional(),
    mode: z.enum(["ask", "work"]).optional(),
    visibility: z.enum(["private", "incognito"]).optional(),
    agentContextSnapshot: record.optional(),
    effort: z.string().optional(),
    costTier: z.string().optional(),
    notification: z.object({ priority: z.enum(["low", "default", "high"]).optional() }).optional(),
    deviceComputerId: z.string().optional(),
  })
  .refine(
    ({ content, files, rerunMessageId }) => content?.trim() || files?.length || rerunMessageId,
    "A message needs a text or a file.",
  );

/**
 * Without decisions a reply is simply taken up again, as after a restart. With them, each one
 * names the tool call whose question it answers.
 */
export const resumeRequest: z.ZodType<ResumeRequestBody> = z.object({
  threadId: rowId,
  replyId: rowId.optional(),
  decisions: z
    .array(z.object({ toolCallId: z.string(), elementId: z.string(), input: record.optional() }))
    .optional(),
});

export const stopRequest: z.ZodType<StopRequestBody> = z.object({ threadId: rowId });
