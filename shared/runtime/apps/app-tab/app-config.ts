import { isRecord, listOf, parseRecord, textOf } from "../../../json.ts";

export interface AppTrigger {
  name: string;
  /** "schedule", "webhook" or a word that is new here. */
  kind: string;
  /** Five fields, as cron has them. */
  schedule: string | null;
  /** Of a webhook. */
  path: string | null;
}

/** What an app is made of. The name of a component is its id too. */
export interface AppComponent {
  name: string;
  type: "ui" | "process" | "skill";
  path: string | null;
  triggers: readonly AppTrigger[];
}

/** An app's `tovane.config.ts`, as the service has read it. */
export interface AppConfig {
  subtitle: string | null;
  /** What runs: user interfaces and processes. */
  components: readonly AppComponent[];
  skills: readonly AppComponent[];
}

/** Null as long as the service has read none. */
export function parseAppConfig(column: unknown): AppConfig | null {
  const config = parseRecord(column);
  if (!config) return null;
  const components = listOf(config.components).flatMap(componentsIn);
  const isSkill = ({ type }: AppComponent) => type === "skill";
  const declared = listOf(config.skills).flatMap((skill) =>
    componentsIn(isRecord(skill) ? { ...skill, type: "skill" } : null),
  );
  return {
    subtitle: textOf(config.subtitle)?.trim() || null,
    components: components.filter((component) => !isSkill(component)),
    skills: [...components.filter(isSkill), ...declared],
  };
}

function componentsIn(value: unknown): AppComponent[] {
  if (!isRecord(value)) return [];
  const { type } = value;
  const name = textOf(value.name);
  if (!name || (type !== "ui" && type !== "process" && type !== "skill")) return [];
  const triggers = listOf(value.triggers)
    .filter(isRecord)
    .map((trigger) => ({
      name: textOf(trigger.name) ?? "",
      kind: textOf(trigger.kind) ?? "",
      schedule: textOf(trigger.schedule) ?? null,
      path: textOf(trigger.path) ?? null,
    }));
  return [{ name, type, path: textOf(value.path) ?? null, triggers }];
}
