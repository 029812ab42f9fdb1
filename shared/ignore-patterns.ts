import { DEFAULT_IGNORES } from "./ignored-names.ts";

/** A line that is longer than the paths of a disk fits none. */
const longestPath = 4096;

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
  const text = line.trim();
  if (text.length > longestPath || text.startsWith("#")) return null;
  const plain = text.replace(/(?:\/\*\*)+(?=\/?$)/, "/*");
  const [, negation, anchor, glob, slash] =
    /^(!?)(?:\/?(?:\*\*\/)+(?=.)|(\/?))(.*?)(\/?)$/s.exec(plain) ?? [];
  if (!glob) return null;
  const source = globToRegexSource(anchor ? glob : `**/${glob}`);
  const re = new RegExp(`^${source}(?:/.*)?$`, "s");
  return { dirOnly: Boolean(slash), negated: Boolean(negation), re };
}

/**
 * What stands before the last star is settled where it fits first, since that star takes any rest. Else a few stars
 * would be tried in all ways, which takes hours for one long name.
 */
function globToRegexSource(glob: string): string {
  let settledCount = 0;
  const join = ([first = "", ...others]: string[], gap: string) => {
    const last = others.pop();
    const settled = others.map((part) => {
      const name = `part${settledCount++}`;
      return `(?=(?<${name}>${gap}${part}))\\k<${name}>`;
    });
    return first + settled.join("") + (last === undefined ? "" : gap + last);
  };
  const folders = glob.split(/(?<=^|\/)(?:\*\*\/)+/).map((names) => {
    const parts = names
      .split("/")
      .map((name) => join(name.split(/\*+/).map(signsSource), "[^/]*?"));
    return parts.join("/");
  });
  return join(folders, "(?:.*?/)??");
}

const signsSource = (signs: string) =>
  signs.replace(/[?.+^${}()|[\]\\]/g, (sign) => (sign === "?" ? "[^/]" : `\\${sign}`));
