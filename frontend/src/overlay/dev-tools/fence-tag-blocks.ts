/** A fence of code, or a line that is nothing but an opening tag. */
const beginning = /^(?: {0,3}(`{3,}|~{3,}).*|<[a-z_]+(?:[^\S\n][^>\n]*)?(?<!\/)>[^\S\n]*)$/gm;
const closingTag = /^<\/[a-z_]+>[^\S\n]*$/gm;
const backticks = /^\s*(`+)/gm;

/**
 * Makes code of what stands between two lines that are tags: as markdown, the tags would vanish into its text.
 * With a length, what comes behind so many characters may still be as it was.
 */
export function fenceTagBlocks(prompt: string, length = prompt.length): string {
  let fenced = "";
  let end = 0;
  /** The fence of the code which the prompt itself has around the line. */
  let openFence: string | null = null;
  for (const { 0: line, 1: mark, index } of prompt.matchAll(beginning)) {
    if (index >= length) break;
    if (index < end) continue;
    if (openFence) {
      if (mark?.startsWith(openFence) && line.trim() === mark) openFence = null;
    } else if (mark) {
      openFence = mark;
    } else {
      closingTag.lastIndex = index;
      if (!closingTag.test(prompt)) break;
      const block = prompt.slice(index, closingTag.lastIndex);
      const fence = fenceAround(block);
      fenced += `${prompt.slice(end, index)}${fence}xml\n${block}\n${fence}`;
      end = closingTag.lastIndex;
    }
  }
  return fenced + prompt.slice(end);
}

/** Longer than any within, which would end the block. */
function fenceAround(block: string): string {
  const lengths = Array.from(block.matchAll(backticks), ([, ticks = ""]) => ticks.length);
  return "`".repeat(Math.max(2, ...lengths) + 1);
}
