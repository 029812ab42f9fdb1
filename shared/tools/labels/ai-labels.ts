import { msg, t } from "@lingui/core/macro";
import { textOf } from "../../json.ts";
import type { JsonRecord } from "../../types/chat.ts";
import { inputContainerLabel, labelText, truncateLabel } from "../label-text.ts";
import { byAction, type Label, type LabelBuilder, optional } from "./label-table.ts";

export const AI_ACTION_LABELS = {
  list: { present: "List models", past: "Listed models", noun: "models" },
  image_generate: { present: "Generate image", past: "Generated image", noun: "image" },
  audio_synthesize: { present: "Synthesize speech", past: "Synthesized speech", noun: "speech" },
  audio_transcribe: { present: "Transcribe audio", past: "Transcribed audio", noun: "transcript" },
  video_generate: { present: "Generate video", past: "Generated video", noun: "video" },
};

type Wording = (texts: { present: string; past: string }, target: string) => string;

/** A row for each action, which says what is done to which file. */
function rowsOf(wording: Wording): Record<string, Label> {
  const rows = Object.entries(AI_ACTION_LABELS).map(([action, texts]): [string, Label] => [
    action,
    (input, context) => {
      const path = labelText(input.target_path || input.path);
      const container = inputContainerLabel(input, context?.containerNames);
      return wording(texts, path ? optional("", container, " · ") + path : texts.noun);
    },
  ]);
  return Object.fromEntries(rows);
}

const list: LabelBuilder = (input) =>
  AI_ACTION_LABELS.list.present + optional(" (", textOf(input.modality), ")");

export const aiCallLabel = byAction(
  { ...rowsOf(({ present }, target) => `${present} → ${target}`), list },
  msg`AI`,
);

export const aiSuccessLabel = byAction(
  { ...rowsOf(({ past }, target) => `${past}: ${target}`), list },
  msg`AI complete`,
);

export const aiErrorLabel = byAction(
  {
    ...rowsOf(({ present }, target) => t`Failed to ${present.toLowerCase()}: ${target}`),
    list: msg`Failed to list models`,
  },
  msg`AI failed`,
);

export const aiActivityLabel = byAction(
  { ...rowsOf(({ present }, target) => `${present} ${target}`), list },
  msg`AI`,
);

export const aiSubtitle = byAction(
  {
    list: (input) => joined(input.modality, truncateLabel(input.query, 40)),
    image_generate: (input) =>
      joined(input.style, imageSize(input), truncateLabel(input.prompt, 40)),
    audio_synthesize: (input) =>
      joined(optional("voice: ", input.voice), truncateLabel(input.text, 40)),
    audio_transcribe: (input) => joined(input.source_path, input.language),
    video_generate: ({ aspect_ratio, duration_seconds, prompt }) =>
      joined(aspect_ratio, optional("", duration_seconds, "s"), truncateLabel(prompt, 40)),
  },
  "",
);

function imageSize({ width, height }: JsonRecord): string {
  return `${labelText(width || 1024)}x${labelText(height || 1024)}`;
}

function joined(...parts: unknown[]): string {
  return parts
    .map((part) => labelText(part))
    .filter(Boolean)
    .join(" · ");
}
