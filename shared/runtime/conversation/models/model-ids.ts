/** With it the service picks the model itself. */
export const AUTO_MODEL_ID = "auto";
export const AUTO_MODEL_PROVIDER = "tovane";
export const DEFAULT_MODEL_ID = "x-ai/grok-4.7";

/** Known before any catalogue is. "x-ai" and "xai" are two providers. */
export const FEATURED_MODEL_IDS: readonly string[] = [
  DEFAULT_MODEL_ID,
  "xai/grok-4.5",
  "anthropic/claude-sonnet-4.6",
  "anthropic/claude-opus-4.7",
];

export function isAutoModelId(id: string | null | undefined): boolean {
  return id === AUTO_MODEL_ID || id === "openrouter/auto";
}

export interface ModelDisplayInfo {
  id: string;
  name: string;
  provider: string;
  subtitle: string;
}

const providerLabels = new Map([
  ["openai", "OpenAI"],
  ["xai", "xAI"],
  ["workers-ai", "Workers AI"],
  ["google-ai-studio", "Google"],
]);

/** What the id alone tells of a model. */
export function modelDisplayInfo(id: string): ModelDisplayInfo {
  const [provider = id, model = id] = id.split("/");
  return { id, name: prettyModelName(model), provider, subtitle: providerLabel(provider) };
}

/** "claude-sonnet-4-6" gives "Claude Sonnet 4.6". */
export function prettyModelName(model: string): string {
  return model
    .replace(/-(\d)-(\d)(?=-|$)/g, "-$1.$2")
    .split(/[-_]/)
    .map(capitalized)
    .join(" ");
}

export function providerLabel(provider: string): string {
  return providerLabels.get(provider) ?? provider.split("-").map(capitalized).join(" ");
}

/** The name without its maker and family, for where room is short. */
export function shortModelLabel({ name }: Pick<ModelDisplayInfo, "name">): string {
  return name.replace(/^[^:]+:\s+/, "").replace(/^(OpenAI|Claude|Gemini|Anthropic)\s+/i, "");
}

export function capitalized(word: string): string {
  return word.charAt(0).toUpperCase() + word.slice(1);
}
