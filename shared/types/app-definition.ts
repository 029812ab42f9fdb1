import { isRecord, listOf, parseJson, recordOf, textOf } from "../json.ts";

/** A value that an app asks for before it works, such as a key of the user's account there. */
export interface CredentialField {
  key: string;
  label: string;
  required: boolean;
  /** "select", "url" or "email"; any other kind is text. */
  kind: string;
  secret: boolean;
  options: { value: string; label: string }[];
  placeholder?: string;
  description?: string;
  documentationUrl?: string;
}

/** What an app of the catalogue is and needs. */
export interface AppDefinition {
  /** Of the type "url" or "component"; null when nothing of the app can be opened. */
  launch: { type: string; url?: string; target?: string; component?: string } | null;
  /** How an account is connected: at once for the type "none". Null when the definition does not say. */
  setup: { type: string; fields: CredentialField[] } | null;
  /** How many accounts a space may have there. */
  maxInstallations: number;
  /** "popular" marks the app, and is no category. */
  categories: string[];
  /** The names of all that its tools can do. */
  toolNames: string[];
}

/** Anybody can publish an app, so each member may be missing or of a wrong type. */
export function readAppDefinition(value: unknown): AppDefinition {
  const { launch, setup, maxInstallations, categories, tools } = recordOf(readStored(value));
  return {
    launch: readLaunch(launch),
    setup: isRecord(setup) ? readSetup(setup) : null,
    maxInstallations:
      maxInstallations === null ? Number.POSITIVE_INFINITY : (numberOf(maxInstallations) ?? 1),
    categories: texts(categories),
    toolNames: listOf(tools).map(recordOf).flatMap(namesOfTool),
  };
}

/** What a column with JSON holds. A row that comes straight from the service may have it unpacked. */
export function readStored(value: unknown): Record<string, unknown> | null {
  const stored = isRecord(value) ? value : parseJson(value);
  return isRecord(stored) ? stored : null;
}

function readLaunch(launch: unknown): AppDefinition["launch"] {
  const { type, url, target, component } = recordOf(launch);
  if (typeof type !== "string" || type === "none") return null;
  return { type, url: textOf(url), target: textOf(target), component: textOf(component) };
}

function readSetup({ type, fields }: Record<string, unknown>): AppDefinition["setup"] {
  return { type: textOf(type) ?? "", fields: listOf(fields).flatMap(readField) };
}

function readField(value: unknown): CredentialField[] {
  const field = recordOf(value);
  const key = textOf(field.key);
  if (!key) return [];
  return [
    {
      key,
      label: textOf(field.label) || key,
      required: field.required === true,
      kind: textOf(field.kind) ?? "text",
      secret: field.secret === true,
      options: listOf(field.options).flatMap(readOption),
      placeholder: textOf(field.placeholder),
      description: textOf(field.description),
      documentationUrl: textOf(field.documentationUrl),
    },
  ];
}

function readOption(option: unknown): CredentialField["options"] {
  const { value, label } = recordOf(option);
  // A list can't offer the empty text: it stands for no choice.
  return typeof value === "string" && value ? [{ value, label: textOf(label) || value }] : [];
}

function namesOfTool({ type, name, actions }: Record<string, unknown>): string[] {
  return type === "connection_actions" ? texts(actions) : texts([name]);
}

function texts(value: unknown): string[] {
  return listOf(value).filter((item) => typeof item === "string" && item !== "") as string[];
}

function numberOf(value: unknown): number | undefined {
  return typeof value === "number" ? value : undefined;
}
