/** The lines between two "---" at the start of a text, each with a key and a value. */
export interface Frontmatter {
  hasFrontmatter: boolean;
  /** Whether every line could be read; `fields` has those before the first that could not. */
  isSupported: boolean;
  fields: { key: string; value: string }[];
  body: string;
}

export function parseFrontmatter(text: string): Frontmatter {
  const lines = text.split("\n");
  const end = closingLineOf(lines);
  if (end < 0) return { hasFrontmatter: false, isSupported: false, fields: [], body: text };
  const given = lines.slice(1, end).filter((line) => !/^\s*(#|$)/.test(line));
  const fields = given.map(parseField);
  const unread = fields.indexOf(null);
  return {
    hasFrontmatter: true,
    isSupported: unread < 0,
    fields: fields.slice(0, unread < 0 ? undefined : unread).filter((field) => field !== null),
    body: withoutEmptyStart(lines.slice(end + 1).join("\n")),
  };
}

/** Changes the line of the field and no other; a new field comes last. */
export function withFrontmatterField(text: string, key: string, value: string): string {
  const field = `${key}: ${writtenValue(value)}`;
  const lines = text.split("\n");
  const end = closingLineOf(lines);
  if (end < 0) return `---\n${field}\n---\n\n${text}`;
  const place = lines.findIndex((line, index) => index < end && parseField(line)?.key === key);
  if (place < 0) return lines.toSpliced(end, 0, field).join("\n");
  return lines.with(place, field).join("\n");
}

/** Leaves all above the body as it is. Empty lines at its start are no part of it. */
export function withBody(text: string, body: string): string {
  const head = text.slice(0, text.length - parseFrontmatter(text).body.length);
  const gap = head.endsWith("\n") ? "" : "\n\n";
  return head + gap + withoutEmptyStart(body);
}

function withoutEmptyStart(body: string): string {
  return body.replace(/^\n+/, "");
}

function closingLineOf([opening, ...lines]: readonly string[]): number {
  const index = /^---\r?$/.test(opening ?? "")
    ? lines.findIndex((line) => line.trim() === "---")
    : -1;
  return index < 0 ? -1 : index + 1;
}

function parseField(line: string): Frontmatter["fields"][number] | null {
  const [, key, value] = /^([\w-]+)\s*:\s*(.*)$/s.exec(line.trim()) ?? [];
  return key === undefined || value === undefined ? null : { key, value: readValue(value) };
}

function readValue(value: string): string {
  const [, mark, quoted = ""] = /^(["'])(.*)\1$/s.exec(value) ?? [];
  if (!mark) return value;
  if (mark === "'") return quoted;
  try {
    return JSON.parse(value);
  } catch {
    return quoted;
  }
}

/** Whatever would be read back as something else stands in quotes. */
function writtenValue(value: string): string {
  if (!value.trim()) return '""';
  return /^["'\s]|[:#\n]|\s$/.test(value) ? JSON.stringify(value) : value;
}
