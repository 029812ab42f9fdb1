/** What a site's policy restricts for itself, and what extensions show in its pages. */
const openedDirectives = [
  "img-src",
  "media-src",
  "font-src",
  "style-src",
  "frame-src",
  "child-src",
];

/** Lets a document show what lies at those origins. Its own scripts stay as restricted as they were. */
export function withOrigins(policy: string, origins: string[]): string {
  const open = (one: string) => {
    const directives = one
      .split(";")
      .map((text) => text.trim())
      .filter(Boolean)
      .map((text) => text.split(/\s+/) as [string, ...string[]]);
    const find = (wanted: string) => directives.find(([name]) => name.toLowerCase() === wanted);
    const fallback = find("default-src")?.slice(1);
    for (const name of openedDirectives) {
      const known = find(name);
      // Frames go by `child-src` where there is no word on them alone.
      const isNamed = known || (name === "frame-src" ? find("child-src") : undefined);
      const values = isNamed?.slice(1) ?? fallback;
      if (!values) continue;
      const allowed = [...values.filter((value) => value.toLowerCase() !== "'none'"), ...origins];
      if (known) known.splice(1, known.length, ...allowed);
      else directives.push([name, ...allowed]);
    }
    return directives.map((words) => words.join(" ")).join("; ");
  };
  // Several policies hold together, each with its own word.
  return policy.split(/,|\n/).map(open).join(", ");
}
