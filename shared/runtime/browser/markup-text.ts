const characters = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

const references = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|(amp|lt|gt|quot|apos));/gi;

/** For a text or an attribute in HTML. */
export function escapeMarkup(text: string): string {
  const names = Object.entries(characters);
  return text.replace(/[&<>"]/g, (sign) => `&${names.find(([, known]) => known === sign)?.[0]};`);
}

/** Reads the characters that every program escapes, and numbers. */
export function unescapeMarkup(text: string): string {
  return text.replace(references, (all, decimal?: string, hex?: string, name?: string) => {
    if (name) return characters[name.toLowerCase() as keyof typeof characters];
    const code = decimal ? Number(decimal) : Number.parseInt(hex ?? "", 16);
    return code <= 0x10ffff ? String.fromCodePoint(code) : all;
  });
}
