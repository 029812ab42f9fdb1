import { isRecord, parseRecord, textOf } from "../json.ts";
import type { StoredToolCallContent } from "../types/chat.ts";
import { parsePlainText } from "./markdown/plain-text.ts";
import { visibleMarkdownText, walkVisibleText } from "./markdown/visible-text.ts";

// The client and the service must make the same texts: the place of a hit is counted in them. The
// markdown parser comes with this file, so a store takes it by `import()`.

/** "expanded" is what shows only in an opened row: thoughts and what tools answered. */
export type SearchTier = "always" | "expanded";

export interface SearchableSegment {
  type: string;
  /** As stored: a record, or its JSON text. */
  content: unknown;
  /** Of its message. */
  role?: string | null;
}

/** How a row words a call. The words are the page's, in its language, so the caller brings them. */
export type DescribeToolCall = (call: Partial<StoredToolCallContent>) => {
  label: string;
  outcome: string;
};

/** The texts in which a segment is searched; blank ones are left out. */
export function searchTextTiers(
  segment: SearchableSegment,
  describeToolCall: DescribeToolCall,
): { tier: SearchTier; text: string }[] {
  const { always = "", expanded = "" } = textsOf(segment, describeToolCall);
  const tiers = [
    { tier: "always", text: always },
    { tier: "expanded", text: expanded },
  ] as const;
  return tiers.filter(({ text }) => text.trim());
}

function textsOf(
  { type, content, role }: SearchableSegment,
  describeToolCall: DescribeToolCall,
): Partial<Record<SearchTier, string>> {
  const stored = isRecord(content) ? content : (parseRecord(content) ?? {});
  if (type === "tool_call") {
    const { label, outcome } = describeToolCall(stored);
    return { always: label.trim(), expanded: outcome };
  }
  const text = textOf(stored.text) ?? "";
  if (type === "thinking" || type === "summary") return { expanded: visibleMarkdownText(text) };
  if (role === "user") return { always: walkVisibleText(parsePlainText(text)).text };
  return { always: visibleMarkdownText(text) };
}
