/** The first heading of the notes that a paragraph follows, with that paragraph's first sentence. */
export function releaseNotesHeadline(notes: string): { title: string; subtitle: string } | null {
  const [, heading, line] = /^# ([^#\n].+)\r?\n(?:\r?\n)?([^#\-\r\n].*)/m.exec(notes) ?? [];
  if (!heading || !line) return null;
  const sentence = /^[^.!]+[.!]/.exec(line)?.[0] ?? line;
  return { title: heading.trim(), subtitle: sentence.trim() };
}
