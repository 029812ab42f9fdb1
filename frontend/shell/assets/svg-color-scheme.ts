/**
 * Each part ends where the next one begins, so that no text takes longer than its length: the icon of any site comes
 * through here, and every window waits.
 */
const schemeRule =
  /@media\s*\(([^()]*)\)\s*\{\s*#([a-z_][\w:.-]*)\s*\{\s*fill\s*:\s*([^;}\s]+)(?:\s*;)?\s*\}\s*\}/gi;
const startTag = /<([a-z][\w:-]*)([^<>]*?)(\/?)>/gi;

/** A picture inside a page follows the system's colours, not those of the program. So its own rule is settled here. */
export function resolveSvgColorScheme(svg: string, scheme: "light" | "dark"): string {
  const fills = new Map<string, string>();
  for (const [, query = "", id = "", fill = ""] of svg.matchAll(schemeRule)) {
    const [, wanted] = /prefers-color-scheme\s*:\s*(dark|light)/i.exec(query) ?? [];
    if (wanted?.toLowerCase() === scheme) fills.set(id, fill.replaceAll('"', "'"));
  }
  if (fills.size === 0) return svg;
  return svg.replace(startTag, (tag, name: string, attributes: string, end: string) => {
    const [, id = ""] = /\sid=["']([^"']*)["']/.exec(attributes) ?? [];
    const fill = fills.get(id);
    if (!fill) return tag;
    const others = attributes.replace(/\sfill=["'][^"']*["']/, "").trimEnd();
    return `<${name}${others} fill="${fill}"${end}>`;
  });
}
