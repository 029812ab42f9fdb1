/** Each list of keywords is one text for translators, parted by commas. */
export function keywordsOf(text: string): string[] {
  return text.split(/\s*[,，、]\s*/);
}
