/*
 * Holds what the app says of known models and how it ranks them, as a table of patterns that are
 * tried on a model id from top to bottom. The three exported functions look up the same first
 * matching row and read its text, its recommendation or its rank, so the three answers agree for
 * an id. Auto is no row of the table: each function handles its id apart. The picker sorts by
 * these ranks, uses them to choose between models with the same label, and searches the texts.
 */
import { msg } from "@lingui/core/macro";
import { type MessageDescriptor, translate } from "../../../locale/i18n.ts";
import { AUTO_MODEL_ID } from "./model-ids.ts";

interface ModelRecommendation {
  /** Matched against the id in lower case. */
  pattern: RegExp;
  /**
   * Kept as a descriptor, since the table is built when the module loads and the text is
   * translated at each lookup.
   */
  message: MessageDescriptor;
  /**
   * Without it the row gives only a text: its rank is not read, and the model sorts behind the
   * recommended ones.
   */
  recommended?: boolean;
  /** Among the recommended models, lower numbers come first. */
  rank?: number;
}

/** The first row that matches counts, so a model stands before its family. */
export const MODEL_RECOMMENDATIONS: readonly ModelRecommendation[] = [
  {
    pattern: /^xai\/grok-4\.7\b|\/grok-4\.7\b/,
    message: msg`Auto's default; strong cheap workhorse for tools, coding, and long agent runs`,
    recommended: true,
    rank: 1,
  },
  {
    pattern: /muse-spark-1\.3|muse-spark-1-3/,
    message: msg`Meta Muse Spark 1.3 — strong agents and tool use`,
    recommended: true,
    rank: 3,
  },
  {
    pattern: /^xai\/grok-4\.6\b|\/grok-4\.6\b/,
    message: msg`Strong cheap workhorse for tools, coding, and long agent runs`,
    recommended: true,
    rank: 5,
  },
  {
    pattern: /^xai\/grok-4\.5\b|\/grok-4\.5\b/,
    message: msg`Strong cheap workhorse for tools, coding, and long agent runs`,
    recommended: true,
    rank: 10,
  },
  {
    pattern: /gpt-5\.6-luna|gpt-5-6-luna/,
    message: msg`Cheapest GPT-5.6 tier — fast agents on a budget`,
    recommended: true,
    rank: 20,
  },
  {
    pattern: /gpt-5-mini|gpt-5\.1-mini|gpt-4o-mini/,
    message: msg`Cheap fast GPT — light tasks and high volume`,
    recommended: true,
    rank: 30,
  },
  {
    pattern: /gemini-3\.6-flash|gemini-3-6-flash/,
    message: msg`Fast cheap Gemini workhorse — agents and high volume`,
    recommended: true,
    rank: 40,
  },
  {
    pattern: /gemini-3\.5-flash|gemini-3-5-flash|gemini-2\.5-flash/,
    message: msg`Fast cheap Gemini — light tasks and high volume`,
    recommended: true,
    rank: 45,
  },
  {
    pattern: /claude-sonnet-5\b|claude-sonnet-4\.6/,
    message: msg`Balanced Claude — solid tools, writing, and coding`,
    recommended: true,
    rank: 50,
  },
  {
    pattern: /gpt-5\.6-terra|gpt-5-6-terra/,
    message: msg`OpenAI near-frontier coding — faster and cheaper than Sol`,
    recommended: true,
    rank: 60,
  },
  {
    pattern: /kimi-k3\b/,
    message: msg`Moonshot frontier — strong agents, expensive output`,
    recommended: true,
    rank: 70,
  },
  {
    pattern: /gpt-5\.6-sol|gpt-5-6-sol/,
    message: msg`OpenAI frontier — strongest GPT coding agent, expensive`,
    recommended: true,
    rank: 80,
  },
  {
    pattern: /claude-opus-5\b|claude-opus-4\.8|claude-fable|claude-mythos/,
    message: msg`Top Claude for hard reasoning and careful multi-step work`,
    recommended: true,
    rank: 90,
  },
  {
    pattern: /^xai\/grok-4\.3\b|\/grok-4\.3\b/,
    message: msg`Earlier Grok — prefer 4.5 for agent work`,
  },
  { pattern: /^xai\/grok-|\/grok-/, message: msg`xAI coding and agent model` },
  { pattern: /claude-opus-4\.7/, message: msg`Previous Opus — prefer Opus 4.8+ when available` },
  { pattern: /claude-opus/, message: msg`Highest Claude quality — deep reasoning, higher cost` },
  { pattern: /claude-sonnet/, message: msg`Balanced Claude for everyday agent work` },
  { pattern: /claude-haiku/, message: msg`Fast cheap Claude — light tasks only` },
  {
    pattern: /gpt-5\.5|gpt-5-5/,
    message: msg`Strong GPT — prefer GPT-5.6 Sol/Terra/Luna when available`,
  },
  { pattern: /gpt-5\.6|gpt-5-6/, message: msg`OpenAI GPT-5.6 family — chat, tools, and coding` },
  {
    pattern: /^openai\/gpt-5|^openai\/o\d/,
    message: msg`OpenAI model for chat, tools, and coding`,
  },
  {
    pattern: /kimi-k2\.7|kimi-k2-7/,
    message: msg`Moonshot coding-tuned Kimi — prefer K3 for agents`,
  },
  {
    pattern: /kimi-k2\.6|kimi-k2-6|kimi-k2\.5|kimi-k2-5/,
    message: msg`Earlier Kimi — prefer K3 for frontier agent work`,
  },
  { pattern: /kimi-/, message: msg`Moonshot Kimi — coding and tool use` },
  {
    pattern: /gemini-3\.1-pro|gemini-3-1-pro|gemini-2\.5-pro|gemini-3.*pro/,
    message: msg`Gemini for long context and multimodal work`,
  },
  {
    pattern: /gemini-.*flash|flash-lite/,
    message: msg`Fast cheap Gemini — light tasks and high volume`,
  },
  { pattern: /gemini-/, message: msg`Google Gemini for chat and long context` },
  {
    pattern: /glm-5\.2|glm-5-2|glm-5\b/,
    message: msg`Z.ai open-weight coding model — strong value tier`,
  },
  {
    pattern: /deepseek-v4|deepseek-r1|deepseek/,
    message: msg`DeepSeek — strong open-weight reasoning and coding`,
  },
  {
    pattern: /llama-4|llama-3|meta-llama|@cf\/meta\//,
    message: msg`Meta Llama — open-weight chat and tools`,
  },
  { pattern: /muse-spark|muse-/, message: msg`Meta Muse — agent and tool-use focused` },
  { pattern: /minimax|m3\b/, message: msg`MiniMax — open-weight coding alternative` },
  { pattern: /qwen/, message: msg`Qwen — Alibaba open-weight chat and coding` },
  {
    pattern: /mistral|mixtral|codestral/,
    message: msg`Mistral — fast open-weight chat and coding`,
  },
  { pattern: /nova-|amazon\//, message: msg`Amazon Nova — general chat and tools` },
];

/**
 * Null for Auto and for an id that no row matches. The picker takes null from a model that is not
 * recommended as having nothing to say of it, and puts that model after those with a text.
 */
export function recommendationText(id: string): string | null {
  const row = id === AUTO_MODEL_ID ? undefined : recommendationOf(id);
  return row ? translate(row.message) : null;
}

/**
 * Auto counts as recommended although it has no text. A matching row without the flag gives false,
 * just as no row does.
 */
export function isRecommendedModel(id: string): boolean {
  return id === AUTO_MODEL_ID || (recommendationOf(id)?.recommended ?? false);
}

/**
 * Lower is better. Auto has 0, a recommended model the rank of its row, or 5000 if the row names
 * none, and the others 10000. So "xai/grok-4.5" gives 10, and "xai/grok-4.3" gives 10000 although
 * it has a text. Ranks in the table should stay between 0 and 5000, or Auto would not lead and a
 * ranked model could fall behind an unranked one.
 */
export function recommendationRank(id: string): number {
  if (id === AUTO_MODEL_ID) return 0;
  const row = recommendationOf(id);
  return row?.recommended ? (row.rank ?? 5000) : 10_000;
}

/**
 * The order of the table decides where several patterns fit: "openai/gpt-5.6-luna" also fits the
 * row of the GPT-5.6 family, but meets its own row first and gets rank 20. Were the family moved
 * up, the model would lose both its text and its recommendation.
 */
function recommendationOf(id: string): ModelRecommendation | undefined {
  // The patterns are written in lower case and have no flag to ignore case, so "XAI/grok-4.3"
  // would otherwise miss the alternative that starts with "xai".
  const lowerId = id.toLowerCase();
  // The patterns are shared by all calls. They must stay without the global flag, with which
  // `test` would remember a position and could miss a match the next time.
  return MODEL_RECOMMENDATIONS.find(({ pattern }) => pattern.test(lowerId));
}
