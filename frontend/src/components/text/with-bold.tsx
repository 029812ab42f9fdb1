/** The parts of a text in which "<b>…</b>" marks the words that stand out. */
export function boldParts(text: string): { before: string; bold: string; after: string } {
  const [, before = text, bold = "", after = ""] = /^(.*?)<b>(.*)<\/b>(.*)$/s.exec(text) ?? [];
  return { before, bold, after };
}

/** Shows a text with such a mark, so that translators have one whole sentence. */
export function WithBold({ text }: { text: string }) {
  const { before, bold, after } = boldParts(text);
  return (
    <>
      {before}
      <b>{bold}</b>
      {after}
    </>
  );
}
