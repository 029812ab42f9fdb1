import { DEFAULT_IGNORES } from "./ignored-names.ts";

interface IgnoreRule {
  dirOnly: boolean;
  negated: boolean;
  re: RegExp;
}

/** Filters relative paths by the lines of an ignore file. The last line that matches decides. */
export class IgnorePatterns {
  private readonly rules: IgnoreRule[];

  /** The default names, and after them the lines of the text. */
  static create(text?: string | null): IgnorePatterns {
    return new IgnorePatterns([...DEFAULT_IGNORES, ...(text?.split("\n") ?? [])]);
  }

  constructor(lines: readonly string[]) {
    this.rules = lines.flatMap((line) => parseIgnoreLine(line) ?? []);
  }

  ignores(path: string, isDir: boolean): boolean {
    const relative = path.replace(/^\/+/, "");
    // A rule that matches a folder matches all in it, so the parent stands for every ancestor.
    const folder = isDir ? relative : relative.slice(0, Math.max(0, relative.lastIndexOf("/")));
    const hit = this.rules.findLast(({ dirOnly, re }) =>
      dirOnly ? folder !== "" && re.test(folder) : re.test(relative),
    );
    return hit !== undefined && !hit.negated;
  }
}

function parseIgnoreLine(line: string): IgnoreRule | null {
  const [, negation, anchor, glob, slash] = /^(!?)(\/?)(.*?)(\/?)$/s.exec(line.trim()) ?? [];
  if (!glob || line.trim().startsWith("#")) return null;
  const re = new RegExp(`${anchor ? "^" : "(?:^|/)"}${globToRegexSource(glob)}(?:/.*)?$`, "s");
  return { dirOnly: Boolean(slash), negated: Boolean(negation), re };
}

function globToRegexSource(glob: string): string {
  return glob.replace(/\*\*\/?|[*?.+^${}()|[\]\\]/g, (sign) => {
    if (sign.startsWith("**")) return ".*";
    if (sign === "*") return "[^/]*";
    return sign === "?" ? "[^/]" : `\\${sign}`;
  });
}
