/*
 * Words the labels of calls that make or transcribe media or list models. One table holds the
 * texts of each media action, and `rowsOf` turns it into the rows for a call, its success, its
 * failure and its activity, differing only in how text and target are combined. Listing models has
 * no target file, so its row is added beside them. Subtitles have a table of their own, as each
 * action shows different input fields there.
 */
import { msg, t } from "@lingui/core/macro";
import { textOf } from "../../json.ts";
import { type MessageDescriptor, translate } from "../../locale/i18n.ts";
import type { JsonRecord } from "../../types/chat.ts";
import { inputContainerLabel, labelText, truncateLabel } from "../label-text.ts";
import { byAction, type Label, type LabelBuilder, optional } from "./label-table.ts";

interface MediaTexts {
  present: MessageDescriptor;
  past: MessageDescriptor;
  failed: (target: string) => string;
  /** Stands for the file until its path is known. */
  noun: MessageDescriptor;
}

/**
 * The keys are action names. A new entry reaches the four label tables through `rowsOf`, but its
 * subtitle must be added by hand to `aiSubtitle`.
 */
const mediaTexts: Record<string, MediaTexts> = {
  image_generate: {
    present: msg`Generate image`,
    past: msg`Generated image`,
    // The target sits inside the message, so a translation can place it where its grammar needs
    // it.
    failed: (target) => t`Failed to generate image: ${target}`,
    noun: msg`image`,
  },
  audio_synthesize: {
    present: msg`Synthesize speech`,
    past: msg`Synthesized speech`,
    failed: (target) => t`Failed to synthesize speech: ${target}`,
    noun: msg`speech`,
  },
  audio_transcribe: {
    present: msg`Transcribe audio`,
    past: msg`Transcribed audio`,
    failed: (target) => t`Failed to transcribe audio: ${target}`,
    noun: msg`transcript`,
  },
  video_generate: {
    present: msg`Generate video`,
    past: msg`Generated video`,
    failed: (target) => t`Failed to generate video: ${target}`,
    noun: msg`video`,
  },
};

/** A row for each action, which says what is done to which file. */
function rowsOf(wording: (texts: MediaTexts, target: string) => string): Record<string, Label> {
  const rows = Object.entries(mediaTexts).map(([action, texts]): [string, Label] => [
    action,
    (input, context) => {
      // `||` also skips an empty target path, so the plain path is used then.
      const path = labelText(input.target_path || input.path);
      const container = inputContainerLabel(input, context?.containerNames);
      // The container is named only before a known path. With none, the noun stands alone:
      // "Generate image → image".
      return wording(texts, path ? optional("", container, " · ") + path : translate(texts.noun));
    },
  ]);
  return Object.fromEntries(rows);
}

const list: LabelBuilder = (input) => {
  const modality = textOf(input.modality);
  return modality ? t`List models (${modality})` : t`List models`;
};

export const aiCallLabel = byAction(
  { ...rowsOf(({ present }, target) => `${translate(present)} → ${target}`), list },
  msg`AI`,
);

export const aiSuccessLabel = byAction(
  { ...rowsOf(({ past }, target) => `${translate(past)}: ${target}`), list },
  msg`AI complete`,
);

export const aiErrorLabel = byAction(
  { ...rowsOf(({ failed }, target) => failed(target)), list: msg`Failed to list models` },
  msg`AI failed`,
);

export const aiActivityLabel = byAction(
  { ...rowsOf(({ present }, target) => `${translate(present)} ${target}`), list },
  msg`AI`,
);

export const aiSubtitle = byAction(
  {
    list: (input) => joined(input.modality, truncateLabel(input.query, 40)),
    image_generate: (input) =>
      joined(input.style, imageSize(input), truncateLabel(input.prompt, 40)),
    audio_synthesize: (input) => {
      // A missing voice gives an empty string, which `joined` drops along with its prefix.
      const voice = labelText(input.voice);
      return joined(voice && t`voice: ${voice}`, truncateLabel(input.text, 40));
    },
    audio_transcribe: (input) => joined(input.source_path, input.language),
    video_generate: ({ aspect_ratio, duration_seconds, prompt }) =>
      joined(aspect_ratio, optional("", duration_seconds, "s"), truncateLabel(prompt, 40)),
  },
  "",
);

/**
 * Each side falls back to 1024 by itself, also for 0 or an empty string: a width of 512 alone
 * reads "512x1024".
 */
function imageSize({ width, height }: JsonRecord): string {
  return `${labelText(width || 1024)}x${labelText(height || 1024)}`;
}

/**
 * Parts are turned into text before the filter, so null, undefined and "" vanish with their
 * separator, while the number 0 stays as "0".
 */
function joined(...parts: unknown[]): string {
  return parts
    .map((part) => labelText(part))
    .filter(Boolean)
    .join(" · ");
}
