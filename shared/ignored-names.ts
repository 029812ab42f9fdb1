export const DEFAULT_IGNORES: readonly string[] = [
  ...[".git", ".hg", ".svn", ".DS_Store", "Thumbs.db", "node_modules", ".next", ".turbo", ".cache"],
  ...["dist", "build", "out", "coverage", ".parcel-cache", ".vite", "__pycache__", ".venv"],
  ...[".idea", ".gradle"],
];

const ignoredNames = new Set(DEFAULT_IGNORES.map((name) => name.toLowerCase()));

export function isIgnoredChangePath(path: string): boolean {
  const segments = path.toLowerCase().split(/[/\\]/);
  return segments.some((segment) => ignoredNames.has(segment));
}
