import type { Node } from "@tiptap/pm/model";
import { attempt } from "#shared/attempt.ts";

/**
 * Where the block stands that a link such as "#install" names: a heading, or one with an anchor in HTML. Null when
 * there is none.
 */
export function findHeading(doc: Node, fragment: string): number | null {
  const name = withoutExtraDashes(attempt(() => decodeURIComponent(fragment)) ?? fragment);
  const counts = new Map<string, number>();
  let found: number | null = null;
  doc.descendants((node, position) => {
    if (found !== null || !node.isTextblock) return found === null;
    const text = node.textContent;
    const names = Array.from(text.matchAll(anchor), ([, , own = ""]) => own);
    if (node.type.name === "heading") {
      const own = headingName(text);
      const count = counts.get(own) ?? 0;
      counts.set(own, count + 1);
      names.push(count > 0 ? `${own}-${count}` : own);
    }
    if (names.some((own) => withoutExtraDashes(own) === name)) found = position;
    return false;
  });
  return found ?? (/^(top)?$/.test(name) ? 0 : null);
}

const anchor = /<[^<>]+\b(?:id|name)=(["'])(.+?)\1/g;

/** As sites that show markdown name their headings. */
function headingName(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\p{Pc} -]/gu, "")
    .replaceAll(" ", "-");
}

/** Sites differ in what they make of signs and double blanks. */
const withoutExtraDashes = (name: string) =>
  name.toLowerCase().replace(/-+/g, "-").replace(/^-|-$/g, "");
