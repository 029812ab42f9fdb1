const openingTag = /^<[a-z_]+(?:\s[^>]*)?(?<!\/)>\s*$/;
const closingTag = /^<\/[a-z_]+>\s*$/;
const fenceMark = /^ {0,3}(`{3,}|~{3,})/;

/** Makes code of what stands between two lines that are tags: as markdown, the tags would vanish into its text. */
export function fenceTagBlocks(prompt: string): string {
  const lines = prompt.split("\n");
  const fenced: string[] = [];
  /** That of the code which the prompt itself has around the line. */
  let openFence: string | null = null;
  for (let index = 0; index < lines.length; index++) {
    const line = lines[index] as string;
    const mark = fenceMark.exec(line)?.[1];
    if (openFence) {
      if (mark?.startsWith(openFence) && line.trim() === mark) openFence = null;
    } else if (mark) {
      openFence = mark;
    } else if (openingTag.test(line)) {
      let end = index + 1;
      while (end < lines.length && !closingTag.test(lines[end] as string)) end++;
      if (end === lines.length) return [...fenced, ...lines.slice(index)].join("\n");
      const block = lines.slice(index, end + 1);
      const fence = fenceAround(block);
      fenced.push(`${fence}xml`, ...block, fence);
      index = end;
      continue;
    }
    fenced.push(line);
  }
  return fenced.join("\n");
}

/** Longer than any within, which would end the block. */
function fenceAround(lines: readonly string[]): string {
  const longest = Math.max(2, ...lines.map((line) => /^\s*(`+)/.exec(line)?.[1]?.length ?? 0));
  return "`".repeat(longest + 1);
}
