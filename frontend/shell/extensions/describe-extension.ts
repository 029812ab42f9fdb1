/*
 * Turns the manifest of an extension into the name, description, icon and permissions shown to the
 * user. Files are reached only through the reader passed in, so it doesn't matter where the
 * extension is kept. Message placeholders are resolved from a locale file, and fields of an
 * unexpected type are passed over instead of failing the whole description. One host pattern is
 * enough to require the user's acknowledgement.
 */
import { listOf, parseRecord, recordOf, textOf } from "#shared/json.ts";
import type { ExtensionDescription } from "#shared/types/extensions.ts";
import { typeOfFile } from "../assets/picture-types.ts";

/** A larger one would be in the row of every device. */
const maxIconBytes = 50_000;

/** The files of an extension, by their paths in it. */
export type ReadExtensionFile = (path: string) => Uint8Array | null;

/** What the user is told of an extension. */
export function describeExtension(
  extensionId: string,
  manifest: Record<string, unknown>,
  readFile: ReadExtensionFile,
): ExtensionDescription {
  const messages = messagesFor(manifest, readFile);
  const description = resolveMessages(manifest.description, messages);
  const hostPermissions = collectHostPermissions(manifest);
  return {
    name: resolveMessages(manifest.name, messages) || extensionId,
    ...(description !== undefined && { description }),
    iconDataUrl: iconDataUrl(manifest, readFile),
    permissions: collectPermissions(manifest),
    hostPermissions,
    requiresHostAcknowledgement: hostPermissions.length > 0,
  };
}

const isHostPattern = (permission: string) =>
  permission.includes("://") || permission === "<all_urls>";

const textsIn = (value: unknown): string[] =>
  listOf(value).filter((entry): entry is string => typeof entry === "string");

function collectPermissions({ permissions, optional_permissions }: Record<string, unknown>) {
  const all = [...textsIn(permissions), ...textsIn(optional_permissions)];
  return [...new Set(all.filter((permission) => !isHostPattern(permission)))];
}

/** Also the pages that its scripts act on by themselves. */
function collectHostPermissions(manifest: Record<string, unknown>): string[] {
  const scripts = listOf(manifest.content_scripts).flatMap((one) => textsIn(recordOf(one).matches));
  return [
    ...new Set([
      ...textsIn(manifest.permissions).filter(isHostPattern),
      ...textsIn(manifest.host_permissions),
      ...scripts,
    ]),
  ];
}

type Messages = Record<string, unknown>;

function messagesFor({ default_locale }: Record<string, unknown>, readFile: ReadExtensionFile) {
  const read = (locale: string) => readFile(`_locales/${locale}/messages.json`);
  // The default locale is tried first, then English. If neither file is there the messages are
  // empty, and placeholders stay in the text as they are.
  const file = read(textOf(default_locale) || "en") ?? read("en");
  return parseRecord(file && new TextDecoder().decode(file)) ?? {};
}

/** Undefined for what is no text. */
function resolveMessages(value: unknown, messages: Messages): string | undefined {
  if (typeof value !== "string") return undefined;
  // A key is looked up as written and then in lower case, so `__MSG_AppName__` also finds
  // "appname". A missing or empty message leaves the placeholder standing.
  const find = (key: string) => textOf(recordOf(messages[key]).message);
  return value.replace(
    /__MSG_(\w+)__/g,
    (placeholder, key: string) => find(key) || find(key.toLowerCase()) || placeholder,
  );
}

/** The largest of those that are small enough. */
function iconDataUrl({ icons }: Record<string, unknown>, readFile: ReadExtensionFile) {
  // The keys are sizes in pixels written as text, so they are compared as numbers; as text, "48"
  // would come before "128".
  const bySize = Object.entries(recordOf(icons)).sort(([a], [b]) => Number(b) - Number(a));
  for (const [, icon] of bySize) {
    const path = textOf(icon) ?? "";
    const bytes = path && readFile(path);
    // An unreadable or too large icon gives way to the next smaller one: if that of 128 pixels has
    // 60,000 bytes and that of 48 has 4,000, the latter is used. Exactly 50,000 bytes still pass.
    if (!bytes || bytes.length > maxIconBytes) continue;
    const type = typeOfFile(path) ?? "image/png";
    return `data:${type};base64,${Buffer.from(bytes).toString("base64")}`;
  }
  return null;
}
