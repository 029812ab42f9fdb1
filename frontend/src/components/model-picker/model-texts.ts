/** A provider's description without its links and marks; empty when nothing else is in it. */
export function cleanModelDescription(description: string | null): string {
  return (description ?? "")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/https?:\/\/\S+/g, "")
    .replace(/`([^`]+)`/g, "$1")
    .split(/[\r\n]+/)
    .map((line) => line.replace(/[ \t]{2,}/g, " ").trim())
    .filter((line) => line && !/^learn more in ./i.test(line))
    .join("\n\n");
}

/** A context window in short, as "128K"; null where it is not known. */
export function tokenCountLabel(count: number | null): string | null {
  if (!count || count <= 0) return null;
  if (count >= 1_000_000) return `${Math.round(count / 100_000) / 10}M`;
  return count >= 1_000 ? `${Math.round(count / 1_000)}K` : String(count);
}
